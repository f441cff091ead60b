// What the program calls in libtext_recognition.so.
#pragma once

extern "C"
{
// The text in a picture, to be freed with free(); null: unreadable, cancelled, or without language data. `failure` then says which.
enum RecognitionFailure { recognitionOk = 0, pictureUnreadable, languageMissing, recognitionCancelled };
char* recognizePicture (const char* picture, const char* languageFolder, bool (*isCancelled) (void*), void* context, int* failure);
}
