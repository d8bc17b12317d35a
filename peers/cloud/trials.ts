/** What a trial makes the service do instead of its usual answer. */
export interface Trial {
  /** Method and path as a route names them, such as "GET /auth/me"; "*" for every request. */
  request: string;
  /** Without status and body the usual answer comes, after the delay. */
  status?: number;
  body?: unknown;
  delayMs?: number;
  /** "silent" never answers; "cut" ends the connection, as a lost network does. */
  line?: 'silent' | 'cut';
  /** Otherwise it holds for the next such request only. */
  always?: boolean;
}

export function createTrials() {
  let trials: Trial[] = [];
  return {
    add: (trial: Trial) => void trials.push(trial),
    clear() {
      trials = [];
    },
    take(...names: string[]): Trial | undefined {
      const trial = trials.find(({ request }) => request === '*' || names.includes(request));
      if (!trial?.always) trials = trials.filter((other) => other !== trial);
      return trial;
    },
  };
}
