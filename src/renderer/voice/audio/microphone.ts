/**
 * Opens the microphone, lets go of streams and contexts that may be undefined, and tells a refused
 * or absent microphone from other failures.
 */
export const stopTracks = (stream: MediaStream | undefined) => {
  for (const track of stream?.getTracks() ?? []) track.stop();
};

export const closeContext = (context: AudioContext | undefined) => void context?.close().catch(() => {}); // closed already

/**
 * `more` is spread last, so a caller can switch both defaults off.
 */
export const openMicrophone = (more: MediaTrackConstraints = {}) =>
  navigator.mediaDevices.getUserMedia({ audio: { echoCancellation: true, noiseSuppression: true, ...more } });

export const isMicrophoneRefusal = (error: unknown) =>
  error instanceof Error && ['NotAllowedError', 'NotFoundError'].includes(error.name);
