import { Injectable, inject } from '@angular/core';
import type { Chat } from '@core/models/chats/chat';
import { GeoLocation } from '@core/models/chats/message';
import { EncryptionService } from '@crypto/encryption.service';

/** Decrypts locations that arrive outside a message: live updates, and the list of a chat's locations. */
@Injectable({ providedIn: 'root' })
export class LocationDecryptionService {
  private readonly encryption = inject(EncryptionService);

  /** Never fails: a location that cannot be decrypted comes back as it was. */
  async decrypt(location: GeoLocation, chat: Chat | null): Promise<GeoLocation> {
    const { encrypted, decrypted, longitude, latitude, iv } = location;
    if (!encrypted || decrypted) return location;
    try {
      const key = chat && (await this.encryption.decryptSecret(chat.key));
      if (!key) throw new Error('The chat key is missing');
      const coordinates = await this.encryption.decryptLocation(longitude, latitude, iv, key);
      return Object.assign(new GeoLocation(), location, coordinates, { decrypted: true });
    } catch (error) {
      console.error('[ERROR] LiveLocationsComponent.listUsersLocations failed to decrypt loocation', error);
      return location;
    }
  }
}
