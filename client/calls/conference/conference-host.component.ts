/*
 * Plays the voices of the remote participants and shows the minimised conference in a floating
 * window, whichever page is open. The service holds the state, and this component follows its
 * participants and its `minimizedConferenceIsOpen` signal. Every way out passes through
 * `leaveRoom()`: the page being hidden, the component being destroyed, or the shell hanging up.
 */
import {
  ChangeDetectionStrategy,
  Component,
  effect,
  inject,
  type OnDestroy,
  type TemplateRef,
  viewChild,
} from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { Router } from '@angular/router';
import { FloatingWindowService } from '@kit/window/floating-window.service';
import { injectAskBeforeEnding } from '../ask-before-ending';
import { ConferenceService } from './conference.service';
import { AudioTrackComponent } from './media/audio-track.component';
import { MinimizedConferenceComponent } from './minimized-conference.component';

/**
 * Opening and closing must use the same id, or the window would stay open.
 */
const WINDOW_ID = 'conference';

/** What a conference needs on every screen: one player for each other participant, and the minimised view. */
@Component({
  selector: 'app-conference-host',
  imports: [AudioTrackComponent, MinimizedConferenceComponent],
  template: `
    @for (participant of participants(); track participant.identity) {
      @if (!participant.isLocal) {
        <app-audio-track [participant]="participant" />
      }
    }
    <ng-template #minimized><app-minimized-conference /></ng-template>
  `,
  styles: ':host { display: none; }',
  changeDetection: ChangeDetectionStrategy.OnPush,
  host: { '(window:pagehide)': 'conference.leaveRoom()' },
})
export class ConferenceHostComponent implements OnDestroy {
  protected readonly conference = inject(ConferenceService);
  private readonly router = inject(Router);

  /**
   * `requireSync` relies on the service's BehaviorSubject, which emits on subscription. A source
   * without a current value would throw here.
   */
  protected readonly participants = toSignal(this.conference.participants$, { requireSync: true });
  private readonly minimized = viewChild.required<TemplateRef<void>>('minimized');

  constructor() {
    injectAskBeforeEnding(this.conference.isHeld, () => this.hangUp());
    const windows = inject(FloatingWindowService);
    // The cleanup runs before the next run and on destruction, so the window closes both when the
    // signal turns false and when this host goes away.
    effect((onCleanup) => {
      if (!this.conference.minimizedConferenceIsOpen()) return;
      windows.displayWindow(this.minimized(), WINDOW_ID, null, true);
      onCleanup(() => windows.closeWindow(WINDOW_ID));
    });
  }

  /** Signing out ends the conference. */
  ngOnDestroy(): void {
    this.end();
  }

  /** The desktop program hangs up. As after the button, the page then shows nothing of the conference. */
  private hangUp(): void {
    this.end();
    // Someone on another page stays there. Replacing the entry keeps a step back from returning to
    // the conference.
    if (this.router.url.startsWith('/conference'))
      void this.router.navigateByUrl('/chats', { replaceUrl: true });
  }

  /**
   * `leaveRoom()` does not touch the minimised flag, so it is reset here, which in turn closes the
   * floating window.
   */
  private end(): void {
    this.conference.leaveRoom();
    this.conference.minimizedConferenceIsOpen.set(false);
  }
}
