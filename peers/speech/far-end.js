/** The other end of one call, in a page of its own. It tells the service through `report`, and knows nothing of the protocol. */
const RATE = 24000;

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
  const ear = new AudioWorkletNode(context, 'ear');
  ear.port.onmessage = ({ data }) => globalThis.report('heard', data);
  // It writes no sound, but only what leads to the output is computed.
  context.createMediaStreamSource(stream).connect(ear).connect(context.destination);
};

globalThis.farEnd = {
  async answer({ sdp, ear }) {
    await context.audioWorklet.addModule(URL.createObjectURL(new Blob([ear], { type: 'text/javascript' })));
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
