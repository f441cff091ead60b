// make_sounds <data folder>: writes the notice sound, two soft tones one after the other (WAV, 16 bit, mono).
#include <iostream>

namespace
{
constexpr int sampleRate = 44100;
constexpr double length = 0.5; // seconds
constexpr double peak = 0.251; // -12 dB

struct Tone
{
    double frequency, start;
};
constexpr Tone tones[]{ { 880, 0.0 }, { 1175, 0.16 } };

double sampleAt (double time)
{
    double sum = 0;
    for (const auto& tone : tones)
    {
        const double age = time - tone.start;
        if (age < 0)
            continue;
        const double rise = 0.5 - 0.5 * std::cos (juce::MathConstants<double>::pi * std::min (1.0, age / 0.012));
        sum += rise * std::exp (-age * 9) * std::sin (juce::MathConstants<double>::twoPi * tone.frequency * age);
    }
    const double end = 0.5 - 0.5 * std::cos (juce::MathConstants<double>::pi * std::min (1.0, (length - time) / 0.06));
    return sum * end;
}

juce::MemoryBlock makeNotice()
{
    std::vector<double> samples ((size_t) (sampleRate * length));
    double loudest = 0;
    for (size_t index = 0; index < samples.size(); ++index)
    {
        samples[index] = sampleAt ((double) index / sampleRate);
        loudest = std::max (loudest, std::abs (samples[index]));
    }

    juce::MemoryOutputStream wave;
    const int bytes = (int) samples.size() * 2;
    wave.write ("RIFF", 4);
    wave.writeInt (36 + bytes);
    wave.write ("WAVEfmt ", 8);
    wave.writeInt (16); // size of the format: PCM, one channel
    wave.writeShort (1);
    wave.writeShort (1);
    wave.writeInt (sampleRate);
    wave.writeInt (sampleRate * 2);
    wave.writeShort (2);
    wave.writeShort (16);
    wave.write ("data", 4);
    wave.writeInt (bytes);
    for (const double sample : samples)
        wave.writeShort ((short) std::lround (sample / loudest * peak * 32767));
    return wave.getMemoryBlock();
}
}

int main (int count, char** arguments)
{
    if (count != 2)
    {
        std::cerr << "make_sounds <data folder>" << std::endl;
        return 2;
    }
    const auto file =
        juce::File::getCurrentWorkingDirectory().getChildFile (arguments[1]).getChildFile ("res/audio/WindowsNotify.wav");
    const auto wave = makeNotice();
    if (file.getParentDirectory().createDirectory().wasOk() && file.replaceWithData (wave.getData(), wave.getSize()))
        return 0;
    std::cerr << "Cannot write " << file.getFullPathName() << std::endl;
    return 1;
}
