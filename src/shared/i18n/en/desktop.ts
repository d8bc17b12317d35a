export const desktopEn = {
  password: {
    field: 'Password',
    cancel: 'Cancel',
    continue: 'Continue',
    installerHeading: 'Quorvel needs your computer password',
    installerText:
      "The installer will install browser libraries that require administrator access. You'll only be asked once — the password is used locally and never stored.",
    sudoTitle: 'Administrator Password Required',
    sudoHeading: 'Quorvel needs your sudo password',
    sudoText:
      'An agent command needs administrator (sudo) access to continue. Your password is sent only to the local sudo prompt and is never stored.',
    farSudoHeading: 'Quorvel needs the sudo password of {{machine}}',
    farSudoText: 'An agent command on {{machine}} needs administrator (sudo) access to continue.',
    destination: 'What you enter goes only to the engine on {{machine}}.',
    notEncrypted: "The connection to {{machine}} isn't encrypted: others on the network could read what you enter.",
    secretField: 'Secret value',
    secretTitle: 'Secret Required',
    secretHeading: 'Quorvel needs a value for {{name}}',
    unnamedSecretHeading: 'Quorvel needs a secret value',
    secretText: 'The agent is requesting a value for {{name}}.',
    unnamedSecretText: 'The agent is requesting a value for a secret.',
  },
  update: {
    passwordHeading: 'Quorvel needs your computer password to update',
    passwordText:
      'Installing version {{version}} takes administrator access. The password is used once and never stored.',
    busy: 'The system is installing other updates. Choose "Restart to update" again in a moment.',
    understood: 'OK',
    refused: 'The password was not accepted, so nothing was changed.',
    noSudo: "This account can't install software, so nothing was changed.",
    byHand: 'An administrator can install the update with:\n{{command}}',
    installing: 'Installing the update',
    installingText: 'Quorvel starts again by itself in a moment.',
    exchanged:
      'The downloaded update was changed on this computer, so it was not installed. Quorvel starts again as it is.',
    notInstalled: "The update couldn't be installed. Quorvel starts again as it is.",
    failures: {
      unreachable: "The update server can't be reached.",
      signature: "The update doesn't carry the maker's signature.",
      incomplete: 'The download broke off. Try again.',
      damaged: "The downloaded file isn't the one that the maker signed. Try again.",
      'disk-full': 'There is no room on the disk for the update.',
      unwritable: "The update couldn't be saved on this computer.",
    },
  },
  startFailed: {
    noWindow: 'The window could not be opened; the log says why.',
    browserLeaves:
      'The browser that shows Quorvel’s window closes at once. Update it or restart the computer, then start Quorvel again.',
    forbidden:
      'The browser shows Quorvel’s window, and a policy of your organisation keeps it from doing so: RemoteDebuggingAllowed or DeveloperToolsAvailability. Ask your administrator to allow it.',
    noBrowser: 'Quorvel needs Chromium, Google Chrome or Microsoft Edge. Install one of them, then start it again.',
    title: 'Quorvel could not start',
    text: 'Your local workspace could not be opened safely. Restart the app and try again.',
  },
  pageDied: {
    title: 'This window stopped working twice in a row',
    text: 'Quorvel no longer reloads it by itself. Your chats are stored, and what you sent is kept. If it happens again, restart Quorvel.',
    again: 'Reload the window',
  },
  voiceGuard: {
    question: 'Turn on the enhanced guard?',
    detail:
      'Each utterance, with any voices nearby, first goes to gpt-audio-mini of your OpenAI account, along with the recent dialogue. That is billed separately. Only approved audio reaches the call, so answers wait until you have finished. At most 60 utterances and 5 minutes of audio are judged. If you cancel, the microphone stays off.',
    cancel: 'Cancel',
    enable: 'Turn on for this call',
  },
  chooser: {
    bundleFiles: 'Quorvel extension pack',
    skillFiles: 'Skill or bundle',
    folder: 'Choose a folder',
    file: 'Choose a file',
    save: 'Save as',
    create: 'New folder',
    cancel: 'Cancel',
    choose: 'Choose',
    replace: 'Replace',
    newName: 'New folder',
  },
};
