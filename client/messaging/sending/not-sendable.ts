/** A message that no further try can bring to the server. */
export class NotSendable extends Error {}

/** Another member has yet to hand over the key of the message's chat. */
export class KeyMissing extends Error {}
