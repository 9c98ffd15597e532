import { Injectable, signal } from '@angular/core';

/** The server settings belong to the frame of the start pages; a step that finds no server may open them. */
@Injectable()
export class ServerSettings {
  readonly isOpen = signal(false);
}
