const FORMATS = ['audio/webm;codecs=opus', 'audio/webm', 'audio/mp4', 'audio/ogg;codecs=opus'];
const PIECE_MS = 250;

export interface Recording {
  /** Ends it; nothing when no sound came. */
  finish(): Promise<Blob | null>;
  discard(): void;
}

/** Records from now on; nothing where the platform can't. */
export function startRecording(stream: MediaStream, pieceMs = PIECE_MS): Recording | undefined {
  try {
    const mimeType = FORMATS.find((format) => MediaRecorder.isTypeSupported(format));
    const recorder = new MediaRecorder(stream, { mimeType });
    const pieces: Blob[] = [];
    recorder.ondataavailable = ({ data }) => data.size > 0 && pieces.push(data);
    const stopped = new Promise((resolve) => recorder.addEventListener('stop', resolve));
    recorder.start(pieceMs);
    const stop = () => void (recorder.state !== 'inactive' && recorder.stop());
    return {
      async finish() {
        stop();
        await stopped;
        return pieces.length > 0 ? new Blob(pieces, { type: pieces[0]?.type || mimeType || 'audio/webm' }) : null;
      },
      discard: stop,
    };
  } catch {
    return undefined; // the caller goes on without, or says so
  }
}
