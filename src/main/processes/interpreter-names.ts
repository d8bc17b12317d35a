const IN_FRAMEWORK = /^(.*\/Python\d*\.framework\/Versions\/[^/]+)\/bin\/[^/]+$/;

/** The names under which a Python runs, by its real path: on macOS most go on as an application of their framework. */
export function interpreterNames(real: string): string[] {
  const framework = IN_FRAMEWORK.exec(real)?.[1];
  return framework ? [real, `${framework}/Resources/Python.app/Contents/MacOS/Python`] : [real];
}
