/** The failure of an engine command whose texts are more than a command line holds: 32,000 characters on Windows. */
export const COMMAND_TOO_LONG = 'command-too-long';
