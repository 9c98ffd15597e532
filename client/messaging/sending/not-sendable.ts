/** A message that no further try can bring to the server. */
export class NotSendable extends Error {}
