/**
 * Carries the English texts for listing, switching, decorating and deleting profiles, where
 * refusals maps a refusal code to a sentence that tells the user what to do next. The limit of 64
 * characters is written into the text, so it must be kept equal to the rule that is enforced. The
 * deletion warning lists what is lost for good, and has to change when deletion covers more or
 * less.
 */
export const profilesEn = {
  loadFailed: 'The profiles could not be read.',
  switchGone: 'Could not switch profiles: {{name}} no longer exists.',
  remoteNotice: {
    title: '{{feature}} can’t be used with this connection',
    text: 'An engine that is reached by its address doesn’t show its files. Connect locally or over SSH to use this page.',
  },
  refusals: {
    'profile-name-invalid': 'Begin with a letter or a digit, and use at most 64 characters.',
    'profile-name-reserved': 'Windows keeps this name for itself. Choose another.',
    'profile-exists': 'There is a profile of this name already. Choose another.',
    'profile-not-found': 'That profile no longer exists.',
    'profile-still-running':
      'Something that the profile is at did not stop, so nothing was deleted. Try again in a moment.',
  },
  picture: 'Picture',
  choosePicture: 'Choose picture',
  removePicture: 'Remove picture',
  pictureUnreadable: 'This file can’t be read as a picture. Choose a PNG, JPEG or WebP file.',
  color: 'Color',
  colorNumber: 'Color {{number}}',
  saveFailed: 'The change could not be saved',
  deleteQuestion: 'Delete {{name}}?',
  deleteWarning:
    'Its conversations, schedules, boards, memory, skills, settings, keys and sign-ins are deleted for good. Its tabs close, and whatever it is working on stops.',
};
