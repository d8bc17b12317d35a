export const filesEn = {
  atLine: '{{file}}, line {{line}}',
  withPlace: '{{text}} ({{place}})',
  errors: {
    'yaml-unreadable': 'The configuration is not valid YAML. It was left as it is.',
    'yaml-repeated-key': 'The key {{key}} stands twice in the configuration. Remove one of the two.',
    'yaml-bad-path': 'No setting can have this name.',
    'yaml-no-container': 'There is no place for {{key}}: what stands above it is not a block of settings.',
    'yaml-no-scalar': '{{key}} is not a single value that could be replaced. The file was left as it is.',
    'yaml-unverified': '{{key}} can’t be changed without changing other settings too. Edit it by hand.',
    'env-unreadable': 'A line can’t be read as NAME=value. Check its quotes.',
    'env-bad-key': '“{{key}}” can’t be the name of an environment variable.',
    'env-bad-value': 'The value of {{key}} must stand on one line.',
    'file-changed': 'Another program has changed the file, so nothing was saved. Try again.',
    'file-busy': 'Another Quorvel is writing the file. Try again.',
    'file-read-only': 'The file is read-only, so nothing was saved.',
    'file-not-utf8': 'The file is not UTF-8 text. Save it as UTF-8.',
  },
};
