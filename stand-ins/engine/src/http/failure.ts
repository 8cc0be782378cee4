/** An error response: its status, a name for programs and a message for people. */
export class Failure extends Error {
  readonly status: number;
  constructor(status: number, name: string, message: string, options?: ErrorOptions) {
    super(message, options);
    this.status = status;
    this.name = name;
  }
}

export function messageOf(error: unknown) {
  return error instanceof Error ? error.message : String(error);
}
