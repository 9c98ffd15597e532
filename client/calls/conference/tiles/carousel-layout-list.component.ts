/*
 * Places one tile per participant in a grid whose shape depends only on their number, and passes a
 * click on a tile to the parent together with its participant. Up to 20 tiles get an explicit grid
 * area; beyond that the areas are empty and the tiles flow into the cells in order.
 */
import { ChangeDetectionStrategy, Component, computed, input, output } from '@angular/core';
import { RovingListDirective } from '@kit/lists/roving-list.directive';
import type { Participant } from 'livekit-client';
import { gridShape } from './grid-shape';
import { ParticipantTileComponent } from './participant-tile.component';

/** All participants in a grid. */
@Component({
  selector: 'app-carousel-layout-list',
  imports: [ParticipantTileComponent, RovingListDirective],
  template: `
    <ul
      appRovingList
      [class.pair]="participants().length === 2"
      [style.--rows]="shape().rows"
      [style.--columns]="shape().columns"
    >
      @for (participant of participants(); track participant.identity) {
        <li [style.grid-area]="shape().areas[$index]">
          <app-participant-tile
            [participant]="participant"
            [canFocus]="$count > 1"
            (participantClick)="participantClicked.emit(participant)"
          />
        </li>
      }
    </ul>
  `,
  styles: `
    ul {
      display: grid;
      grid-template: repeat(var(--rows), minmax(0, 1fr)) / repeat(var(--columns), minmax(0, 1fr));
      gap: var(--space-3);
      height: 100%;
    }

    li {
      display: grid;
    }

    /* Side by side on an upright phone, two people would be two thin strips. */
    @media (orientation: portrait) {
      .pair {
        grid-template: repeat(2, minmax(0, 1fr)) / minmax(0, 1fr);
      }

      .pair > li {
        grid-area: auto !important;
      }
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class CarouselLayoutListComponent {
  readonly participants = input.required<Participant[]>();
  /**
   * Does not fire for a lone participant, whose tile gets no button.
   */
  readonly participantClicked = output<Participant>();

  /**
   * Three participants give 4 columns and 2 rows, and the third tile is centred by "2 / 2 / auto /
   * span 2". With 21 there are 5 columns, 5 rows and no areas. An empty list is treated like one
   * participant.
   */
  protected readonly shape = computed(() => gridShape(this.participants().length));
}
