/** Thrown by a path to answer with a signed failure. */
export class Refusal extends Error {
  constructor(
    readonly code: string,
    message: string,
    readonly payload: Record<string, unknown> | null = null,
  ) {
    super(message);
  }
}

/** Ends the call with a signed failure: `const chat = chats.get(id) ?? refuse('no_permission', '…')`. */
export function refuse(code: string, message = '', payload: Record<string, unknown> | null = null): never {
  throw new Refusal(code, message, payload);
}
