/** Holds FILE as a scanner does, from when it is there until SIGNS has a file "release". Tells of it by files there. */
const { existsSync, openSync, writeFileSync } = require('node:fs');
const { FILE, SIGNS } = process.env;
const WITHOUT_SHARING = 0x10000000; // libuv's own flag, which Node doesn't name
let held;

writeFileSync(`${SIGNS}/ready`, '');
setInterval(() => {
  if (existsSync(`${SIGNS}/release`)) process.exit();
  if (held || !existsSync(FILE)) return;
  try {
    held = openSync(FILE, WITHOUT_SHARING);
    writeFileSync(`${SIGNS}/held`, '');
  } catch {
    // It is being written.
  }
}, 5);
