/*
 * Runs the full view of a conference: it switches between a grid and one enlarged participant, and
 * shows or hides the bars. `layout` and `focusedParticipant` are written both by effects and by
 * the user's choices, and computed values derive the rest. The view closes the small window once
 * it has rendered and decides on destruction whether to open it again, so the methods that
 * navigate away need not do so.
 */
import {
  afterNextRender,
  ChangeDetectionStrategy,
  Component,
  computed,
  DestroyRef,
  effect,
  ElementRef,
  inject,
  type OnDestroy,
  signal,
  untracked,
} from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { Router } from '@angular/router';
import { BrowserSupportService } from '@core/services/browser-support.service';
import { ButtonComponent } from '@kit/button/button.component';
import { IconButtonComponent } from '@kit/button/icon-button.component';
import { IconComponent } from '@kit/icon/icon.component';
import { injectDialogs } from '@kit/modal/dialogs';
import { blockPageBehind } from '@kit/overlay/modal-layers';
import { TranslatePipe } from '@ngx-translate/core';
import type { Participant } from 'livekit-client';
import { debounceTime, filter, fromEvent, map, merge, startWith, switchMap, timer } from 'rxjs';
import { CallControlComponent } from '../../call-control.component';
import { ConferenceSettingsComponent } from '../conference-settings.component';
import { injectConferenceState, leaveQuestion } from '../conference-state';
import { ConferenceService } from '../conference.service';
import { DeviceTogglesComponent } from '../device-toggles.component';
import { CarouselLayoutListComponent } from '../tiles/carousel-layout-list.component';
import { FocusLayoutComponent } from '../tiles/focus-layout.component';
import { ParticipantsModalComponent } from './participants-modal.component';

const SHOW_HUD_TIME = 3000;

export enum ConferenceLayout {
  Grid = 'grid',
  FocusTiles = 'focus_tiles',
}

/** The conference over the whole window. */
@Component({
  selector: 'app-conference-room',
  imports: [
    ButtonComponent,
    CallControlComponent,
    CarouselLayoutListComponent,
    ConferenceSettingsComponent,
    DeviceTogglesComponent,
    FocusLayoutComponent,
    IconButtonComponent,
    IconComponent,
    ParticipantsModalComponent,
    TranslatePipe,
  ],
  templateUrl: './conference-room.component.html',
  styleUrl: './conference-room.component.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
  host: { class: 'theme--dark', tabindex: '-1' },
})
export class ConferenceRoomComponent implements OnDestroy {
  protected readonly conference = inject(ConferenceService);
  /** Browsers on phones share no screen. */
  protected readonly isMobile = inject(BrowserSupportService).isMobileBrowser;
  private readonly router = inject(Router);
  private readonly dialogs = injectDialogs();
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  protected readonly state = injectConferenceState();

  /**
   * Kept apart from `focusedParticipant`, which survives a return to the grid, so that
   * `switchLayout` can bring the same person back.
   */
  private readonly layout = signal(ConferenceLayout.Grid);
  protected readonly isGrid = computed(() => this.layout() === ConferenceLayout.Grid);
  /**
   * Also true for an empty list, before anybody is known.
   */
  protected readonly isAlone = computed(() => this.state.participants().length < 2);
  protected readonly focusedParticipant = signal<Participant | null>(null);
  /**
   * The user's own screen never counts. If two others share, the first in the list wins, and the
   * second takes over when the first stops.
   */
  private readonly sharing = computed(() =>
    this.state.participants().find(({ isLocal, isScreenShareEnabled }) => !isLocal && isScreenShareEnabled),
  );
  /** The tab at which it is open. */
  protected readonly participantsModal = signal<'participants' | 'add' | null>(null);
  protected readonly showSettingsModal = signal(false);
  /**
   * True from 50 ms after the last movement or click, then false 3000 ms later: a move at 0 shows
   * the bars at 50 and hides them at 3050. `switchMap` drops the running timer, or an earlier one
   * would hide the bars too soon. Until the first movement or click they simply stay.
   */
  private readonly isPointerActive = toSignal(
    merge(
      // A tap brings the bars back only once it has ended, or it would also press one of their buttons.
      fromEvent<PointerEvent>(this.element, 'pointermove').pipe(
        filter(({ pointerType }) => pointerType === 'mouse'),
      ),
      fromEvent(this.element, 'click'),
    ).pipe(
      debounceTime(50),
      switchMap(() =>
        timer(SHOW_HUD_TIME).pipe(
          map(() => false),
          startWith(true),
        ),
      ),
    ),
    { initialValue: true },
  );
  /**
   * Without a connection the bars stay, however long the pointer rests.
   */
  protected readonly showHUD = computed(() => this.isPointerActive() || !this.conference.isConnected());

  constructor() {
    const lifetime = inject(DestroyRef);
    // The element can take the focus only once it is in the page.
    afterNextRender(() => {
      this.conference.minimizedConferenceIsOpen.set(false);
      // `blockPageBehind` returns its own undo, which runs when this view is destroyed.
      lifetime.onDestroy(blockPageBehind(this.element));
      this.element.focus();
    });
    // Brings the grid back when the last other participant leaves.
    effect(() => {
      if (this.isAlone()) this.layout.set(ConferenceLayout.Grid);
    });
    // Whoever shares a screen shows large until they stop, unless the user chooses somebody else meanwhile.
    effect((onCleanup) => {
      const sharing = this.sharing();
      if (!sharing) return;
      // `untracked` keeps the effect dependent on `sharing` alone, whatever signals are read while
      // the focus moves.
      untracked(() => this.focusParticipant(sharing));
      onCleanup(() => {
        // Runs before the effect handles the next value. If A stops while B shares, this sets the
        // grid, and the effect then enlarges B.
        if (this.focusedParticipant() === sharing) this.layout.set(ConferenceLayout.Grid);
      });
    });
  }

  /** However the user left this page, the small window keeps the controls of camera and microphone in sight. */
  ngOnDestroy(): void {
    // `leaveConference` leaves the room before it navigates, so this sees the state after leaving.
    this.conference.minimizedConferenceIsOpen.set(this.conference.isHeld());
  }

  protected focusParticipant(participant: Participant): void {
    this.focusedParticipant.set(participant);
    this.layout.set(ConferenceLayout.FocusTiles);
    // The tile with the focus goes away with the grid.
    if (document.activeElement?.closest('app-carousel-layout-list')) this.element.focus();
  }

  protected switchLayout(): void {
    this.layout.set(this.isGrid() ? ConferenceLayout.FocusTiles : ConferenceLayout.Grid);
  }

  protected minimizeScreen(): void {
    // Replaces the history entry, so a step back does not return to the conference. The small
    // window needs no call here, since `ngOnDestroy` opens it.
    void this.router.navigateByUrl('/chats', { replaceUrl: true });
  }

  protected async leaveConference(): Promise<void> {
    if (this.conference.isHeld() && !(await this.dialogs.confirm(leaveQuestion))) return;
    this.conference.leaveRoom();
    // A step back would else open the dialog before the conference.
    await this.router.navigateByUrl('/chats', { replaceUrl: true });
  }
}
