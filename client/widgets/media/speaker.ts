import { DestroyRef, Directive, ElementRef, inject, Injectable } from '@angular/core';
import { BrowserSupportService } from '@core/services/browser-support.service';
import { TolvarinService } from '@core/session/tolvarin.service';
import { merge, startWith, Subject } from 'rxjs';

export type Sound = 'ringing' | 'dial' | 'end' | 'busy';

export const soundFile = (name: Sound): string => `./assets/audio/call_${name}.wav`;

/** In percent. Volumes may be stored as texts; a speaker without one plays at full volume. */
export function volumeOf(volumes: Readonly<Record<string, number | string>>, speakerId?: string): number {
  const volume = Number(volumes[speakerId ?? ''] ?? 100);
  return Number.isFinite(volume) ? Math.min(Math.max(volume, 0), 100) : 100;
}

/** A speaker that cannot be selected leaves the sound where it is. */
export async function routeSound(player: HTMLMediaElement, speakerId: string | undefined, volume: number) {
  player.volume = volume / 100;
  if (speakerId && 'setSinkId' in player) await player.setSinkId(speakerId).catch(() => undefined);
}

/** Sends the sound of calls and conferences to the chosen speaker, at the volume that the settings show for it. */
@Injectable({ providedIn: 'root' })
export class SpeakerService {
  private readonly session = inject(TolvarinService);
  private readonly support = inject(BrowserSupportService);

  private readonly choiceSaved$ = new Subject<void>();

  async route(player: HTMLMediaElement): Promise<void> {
    const id = (await this.support.getDevices().catch(() => null))?.audioOutputId;
    await routeSound(player, id, volumeOf(this.session.outputVolumes, id));
  }

  /** Routes the player now and after each change of the devices or the choice, until the returned function is called. */
  attach(player: HTMLMediaElement): () => void {
    const subscription = merge(this.choiceSaved$, this.support.onDeviceChange$)
      .pipe(startWith(null))
      .subscribe(() => void this.route(player));
    return () => subscription.unsubscribe();
  }

  choiceSaved(): void {
    this.choiceSaved$.next();
  }
}

/** Plays an audio or video element on the chosen speaker. */
@Directive({ selector: '[appSpeaker]' })
export class SpeakerDirective {
  constructor() {
    const player = inject<ElementRef<HTMLMediaElement>>(ElementRef).nativeElement;
    inject(DestroyRef).onDestroy(inject(SpeakerService).attach(player));
  }
}
