"""Stands in for the recognition package. Its model is a table of sentences, which it tells apart by how long they sound."""
import json
from pathlib import Path
from types import SimpleNamespace

STEP = 0.02  # seconds
PAUSE = 0.7  # ends a sentence
SHORTEST = 0.2
AUDIBLE = 0.02
ABOVE_NOISE = 0.12  # of the loudest; a browser lifts the noise along with the voice


class Stream:
    def __init__(self):
        self.levels: list[float] = []
        self.result = SimpleNamespace(text="")

    def accept_waveform(self, rate: int, samples) -> None:
        step = round(rate * STEP)
        self.levels += [max(map(abs, samples[at:at + step])) for at in range(0, len(samples), step)]

    def lengths(self) -> list[float]:
        least = max(AUDIBLE, ABOVE_NOISE * max(self.levels, default=0))
        stretches: list[list[float]] = []
        for time in (index * STEP for index, level in enumerate(self.levels) if level > least):
            if stretches and time - stretches[-1][1] < PAUSE:
                stretches[-1][1] = time
            else:
                stretches.append([time, time])
        return [end - start for start, end in stretches if end - start >= SHORTEST]


class OfflineRecognizer:
    def __init__(self, sentences: dict[str, float]):
        self.sentences = sentences

    @classmethod
    def from_sense_voice(cls, model: str, tokens: str, **_options) -> "OfflineRecognizer":
        return cls(json.loads(Path(model).read_text("utf-8")))

    def create_stream(self) -> Stream:
        return Stream()

    def decode_stream(self, stream: Stream) -> None:
        known = self.sentences
        stream.result.text = " ".join(min(known, key=lambda text: abs(known[text] - length)) for length in stream.lengths())
