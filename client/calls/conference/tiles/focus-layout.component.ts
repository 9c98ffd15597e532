/*
 * Shows one participant large next to a resizable list of everyone. A click in the list sets the
 * focused participant, and the large tile is then looked up among those present, so both parts
 * depend on the same list.
 */
import { ChangeDetectionStrategy, Component, computed, input, model, signal } from '@angular/core';
import { RovingListDirective } from '@kit/lists/roving-list.directive';
import { type PanelResize, ResizableDirective, ResizeHandleDirective } from '@kit/panels/resizable.directive';
import { TranslatePipe } from '@ngx-translate/core';
import type { Participant } from 'livekit-client';
import { ParticipantTileComponent } from './participant-tile.component';

/**
 * Limits in pixels for the width that a drag may give the list.
 */
const SIDEBAR_MIN_WIDTH = 200;
const SIDEBAR_MAX_WIDTH = 550;

/** One participant large and all in a list beside them. Both lie in the room's grid, as "stage" and "people". */
@Component({
  selector: 'app-focus-layout',
  imports: [
    ParticipantTileComponent,
    ResizableDirective,
    ResizeHandleDirective,
    RovingListDirective,
    TranslatePipe,
  ],
  template: `
    @if (shown(); as participant) {
      <app-participant-tile class="focused" [participant]="participant" />
    }
    <div
      appResizable
      class="people"
      resizeEdge="start"
      [style.--width.px]="sidebarListWidth()"
      (resizing)="onResizing($event)"
    >
      <div
        appResizeHandle
        class="handle"
        [attr.aria-label]="'dashboard.conference.listWidth' | translate"
      ></div>
      <ul appRovingList>
        @for (participant of participants(); track participant.identity) {
          <li>
            <app-participant-tile
              [participant]="participant"
              tileStyle="medium"
              [canFocus]="true"
              (participantClick)="focusedParticipant.set(participant)"
            />
          </li>
        }
      </ul>
    </div>
  `,
  styleUrl: './focus-layout.component.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class FocusLayoutComponent {
  readonly participants = input.required<Participant[]>();
  /**
   * A model, so a click on a tile also reaches a parent that binds it both ways. It is matched by
   * identity and not by object, and this component does not clear it when the person leaves: if
   * they return under the same identity, they are shown again. With null the first participant is
   * large, and with an empty list nobody is.
   */
  readonly focusedParticipant = model<Participant | null>(null);

  /**
   * In pixels. The starting value has to lie within the limits itself, since only resizing applies
   * them.
   */
  protected readonly sidebarListWidth = signal(240);
  /** The first participant stands in for one who has left. */
  protected readonly shown = computed(
    () =>
      this.participants().find(({ identity }) => identity === this.focusedParticipant()?.identity) ??
      this.participants().at(0),
  );

  protected onResizing({ width }: PanelResize): void {
    // A drag to 700 gives 550, one to 120 gives 200, and 300 stays as it is.
    this.sidebarListWidth.set(Math.min(Math.max(width, SIDEBAR_MIN_WIDTH), SIDEBAR_MAX_WIDTH));
  }
}
