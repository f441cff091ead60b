// How each indicator is read, as scenes over a picture of it: its text, and the part of the picture that this speaks of, in percent.
const indicators = {
}
