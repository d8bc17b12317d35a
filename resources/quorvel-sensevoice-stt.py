"""Recognises the speech in one WAV file, on this machine.

    quorvel-sensevoice-stt.py RECORDING.wav TRANSCRIPT.txt

Ends with 3 when the package or the model is missing, and with 1 when the recording can't be read.
"""
import array
import os
import re
import sys
import wave
from pathlib import Path

MISSING = 3
LONGEST_PIECE = 25  # seconds; the model is made for utterances, and loses words of longer ones
CJK = "\u3000-\u30ff\u3400-\u9fff\uff00-\uffef"


def load_recognizer():
    folder = Path(os.environ.get("QUORVEL_SENSEVOICE_DIR") or Path(__file__).parent / "models" / "sensevoice")
    model, tokens = folder / "model.int8.onnx", folder / "tokens.txt"
    if not (model.is_file() and tokens.is_file()):
        sys.exit(MISSING)
    try:
        import sherpa_onnx
    except ImportError:
        sys.exit(MISSING)
    return sherpa_onnx.OfflineRecognizer.from_sense_voice(
        model=str(model), tokens=str(tokens), num_threads=min(4, os.cpu_count() or 1),
        language=os.environ.get("QUORVEL_SENSEVOICE_LANG") or "auto", use_itn=os.environ.get("QUORVEL_ITN") != "0")


def read_recording(path: str) -> tuple[int, list[float]]:
    """Its rate, and its first channel between -1 and 1."""
    with wave.open(path, "rb") as recording:
        if recording.getsampwidth() != 2:
            raise wave.Error("the samples aren't 16 bits wide")
        samples = array.array("h", recording.readframes(recording.getnframes()))
        return recording.getframerate(), [sample / 32768 for sample in samples[::recording.getnchannels()]]


def pieces(samples: list[float], rate: int):
    """Cuts a long recording where it is quietest, so that no word is cut."""
    start, step = 0, rate // 5
    while len(samples) - start > LONGEST_PIECE * rate:
        places = range(start + LONGEST_PIECE * rate // 2, start + LONGEST_PIECE * rate - step, step)
        cut = min(places, key=lambda at: sum(map(abs, samples[at:at + step]))) + step // 2
        yield samples[start:cut]
        start = cut
    if start < len(samples):
        yield samples[start:]


def recognise(recognizer, rate: int, samples: list[float]) -> str:
    stream = recognizer.create_stream()
    stream.accept_waveform(rate, samples)
    recognizer.decode_stream(stream)
    return re.sub(r"<\|[^|]*\|>", "", stream.result.text).strip()  # the model's marks for language and mood


def main(recording: str, transcript: str) -> None:
    recognizer = load_recognizer()
    try:
        rate, samples = read_recording(recording)
    except (wave.Error, EOFError, ValueError) as error:
        sys.exit(f"The recording can't be read: {error}")
    text = "\n".join(filter(None, (recognise(recognizer, rate, piece) for piece in pieces(samples, rate))))
    Path(transcript).write_text(re.sub(f"(?<=[{CJK}])\n|\n(?=[{CJK}])", "", text).replace("\n", " "), "utf-8")


if __name__ == "__main__":
    if len(sys.argv) != 3:
        sys.exit(__doc__)
    main(*sys.argv[1:])
