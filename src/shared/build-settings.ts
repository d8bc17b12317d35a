export interface BuildSettings {
  /** Where accounts and managed models are served. */
  serviceHost: string;
  /** What is left empty isn't shown. */
  community: {
    /** As people search for it in WeChat. */
    makerName: string;
    /** The code of the maker's account there: a data URL, or an https address. */
    qrPicture: string;
    website: string;
  };
}

/** All that the maker of a build provides. Nothing secret belongs here: it ships with the application. */
export const BUILD_SETTINGS: BuildSettings = {
  serviceHost: 'https://service.quorvel.example',
  community: { makerName: '', qrPicture: '', website: '' },
};
