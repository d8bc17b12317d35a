export const desktopEn = {
  startFailed: {
    noWindow: 'The window could not be opened; the log says why.',
    noBrowser: 'Quorvel needs Chromium, Google Chrome or Microsoft Edge. Install one of them, then start it again.',
    title: 'Quorvel could not start',
    text: 'Your local workspace could not be opened safely. Restart the app and try again.',
  },
  chooser: {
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
