/** A password or key that the agent's work needs from the user. */
export interface SecretRequest {
  kind: 'sudo' | 'secret';
  /** Name of the variable that the value is for; may be empty. */
  variable: string;
  /** What the engine says of it; may be empty. */
  prompt: string;
}
