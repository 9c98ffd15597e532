import { Injectable, inject } from '@angular/core';
import { findLinks } from '@base/text/linkify';
import { LinkPreview } from '@core/models/chats/message';
import { TolvarinService } from '@core/session/tolvarin.service';
import { SendMessageService } from '@messaging/sending/send-message.service';
import { firstValueFrom } from 'rxjs';

/** Decides whether link previews are shown, and fetches those of links that are being typed. */
@Injectable({ providedIn: 'root' })
export class LinkPreviewService {
  private readonly session = inject(TolvarinService);
  private readonly sender = inject(SendMessageService);

  private readonly storedLinkDetails = new Map<string, LinkPreview>();

  isLinkPreviewAllowedAndTurnedOn(): boolean {
    return this.session.showLinkPreview && !!this.session.userInfo?.settings?.link_preview;
  }

  getLinkFromInput(text: string): string | undefined {
    return findLinks(text).find(({ schema }) => schema !== 'smb:')?.url;
  }

  /** Rejects when there are none; a later call then asks the server again. */
  async getLinkDetails(url: string): Promise<LinkPreview> {
    try {
      const details = this.storedLinkDetails.get(url) ?? (await this.fetch(url));
      this.setLinks(url, details);
      return details;
    } catch (error) {
      // The error names the link, which is part of a private text.
      console.error('API call failed: ', 'no link details');
      throw new Error(`Failed to fetch link details: ${(error as Error).message}`, { cause: error });
    }
  }

  setLinks(url: string, details: LinkPreview): void {
    this.storedLinkDetails.set(url, details);
  }

  private async fetch(url: string): Promise<LinkPreview> {
    const results: unknown[] = await firstValueFrom(this.sender.findUrls(url), { defaultValue: [] });
    const details = results.find((result) => result instanceof LinkPreview);
    if (!details) throw new Error(`No link details found for ${url}`);
    return details;
  }
}
