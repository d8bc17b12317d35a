/** The other end of one call, in a page of its own. It tells the service through `report`, and knows nothing of the protocol. */
const RATE = 24000;
const PAUSE_MS = 700;

const connection = new RTCPeerConnection();
const context = new AudioContext({ sampleRate: RATE });
const mouth = context.createMediaStreamDestination();
let channel;

connection.ondatachannel = (event) => {
  channel = event.channel;
  channel.onmessage = ({ data }) => globalThis.report('event', JSON.parse(data));
  globalThis.report('open');
};

/** Reports each utterance with its length in milliseconds. */
connection.ontrack = ({ track }) => {
  const stream = new MediaStream([track]);
  // A remote track flows only while an element plays it.
  globalThis.player = Object.assign(new Audio(), { srcObject: stream, muted: true, autoplay: true });
  const ear = new AnalyserNode(context, { fftSize: 1024 });
  const samples = new Float32Array(ear.fftSize);
  context.createMediaStreamSource(stream).connect(ear);
  let first;
  let last;
  setInterval(() => {
    const now = context.currentTime * 1000;
    ear.getFloatTimeDomainData(samples);
    if (samples.some((sample) => Math.abs(sample) > 0.02)) [first, last] = [first ?? now, now];
    if (first === undefined || now - last < PAUSE_MS) return;
    globalThis.report('heard', Math.round(last - first));
    first = undefined;
  }, 20);
};

globalThis.farEnd = {
  async answer(sdp) {
    await connection.setRemoteDescription({ type: 'offer', sdp });
    connection.addTrack(mouth.stream.getAudioTracks()[0], mouth.stream);
    const gathered = new Promise((resolve) => {
      connection.onicecandidate = ({ candidate }) => candidate || resolve();
    });
    await connection.setLocalDescription();
    await gathered;
    return connection.localDescription.sdp;
  },
  send: (event) => channel.send(JSON.stringify(event)),
  play(pcm) {
    const samples = Float32Array.from(new Int16Array(Uint8Array.fromBase64(pcm).buffer), (sample) => sample / 32768);
    const buffer = context.createBuffer(1, samples.length, RATE);
    buffer.copyToChannel(samples, 0);
    const source = new AudioBufferSourceNode(context, { buffer });
    source.connect(mouth);
    source.start();
  },
};
