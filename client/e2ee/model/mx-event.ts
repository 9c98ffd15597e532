import { type Json, text } from '@core/models/reading';

/** A to-device message, or a message of an encrypted channel, as the server hands it out. */
export interface WireEvent {
  id?: number;
  message_id?: number;
  room_id?: string;
  type: string;
  /** Their Matrix id. Where the record of a message's sender came without one, their own id finds it. */
  sender: string;
  sender_id?: number;
  content: Json;
}

export interface OlmDecryptResult {
  clearEvent: { type: string; content: Json };
  senderCurve25519Key: string;
  claimedEd25519Key: string;
}

/** An event that answers for its decrypted form once it has one. */
export class MxEvent {
  private decrypted?: OlmDecryptResult;

  constructor(private wire: WireEvent) {}

  deserialize(result: OlmDecryptResult | undefined): this {
    this.decrypted = result;
    return this;
  }

  setSender(sender: string): void {
    this.wire = { ...this.wire, sender };
  }

  getType(): string {
    return this.decrypted?.clearEvent.type ?? this.wire.type;
  }

  getContent(): Json {
    return (this.decrypted ? this.decrypted.clearEvent.content : this.wire.content) ?? {};
  }

  getWireType(): string {
    return this.wire.type;
  }

  getWireContent(): Json {
    return this.wire.content ?? {};
  }

  getSender(): string {
    return this.wire.sender;
  }

  getSenderId(): number | null {
    return this.wire.sender_id ?? null;
  }

  /** The identity key of the sending device; empty unless the event came through Olm. */
  getSenderKey(): string {
    return this.decrypted?.senderCurve25519Key ?? '';
  }

  getKeysClaimed(): { ed25519?: string } {
    return this.decrypted ? { ed25519: this.decrypted.claimedEd25519Key } : {};
  }

  getRoomId(): string {
    return this.wire.room_id ?? '';
  }

  getId(): number {
    return this.wire.message_id ?? this.wire.id ?? 0;
  }

  getMessageId(): number | null {
    return this.wire.message_id ?? null;
  }
}

export interface RoomKeyRequestBody {
  room_id: string;
  session_id: string;
  sender_key: string;
  algorithm: string;
}

/** Another device asks for a key, or no longer does. */
export class RoomKeyRequest {
  readonly userId: string;
  readonly action: string;
  readonly deviceId: string;
  readonly requestId: string;
  readonly requestBody: Partial<RoomKeyRequestBody>;

  constructor(event: MxEvent) {
    const content = event.getContent();
    this.userId = event.getSender();
    this.action = text(content.action);
    this.deviceId = text(content.requesting_device_id);
    this.requestId = text(content.request_id);
    this.requestBody = content.body ?? {};
  }
}
