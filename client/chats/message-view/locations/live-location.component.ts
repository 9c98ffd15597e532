/*
 * Shows the locations of one chat in a dialog and lets the user pick one. The state sits in a
 * LocationList, which is created here and first loaded in ngOnInit; the computed signals derive
 * the template's rows and map center from it, so a new answer, a moved position or a changed
 * search shows without further calls. Picking an entry writes its message id back to the list and
 * moves the map directly.
 */
import {
  ChangeDetectionStrategy,
  Component,
  type OnInit,
  computed,
  input,
  output,
  viewChild,
} from '@angular/core';
import type { Chat } from '@core/models/chats/chat';
import type { GeoLocation } from '@core/models/chats/message';
import { ProfileImageComponent } from '@kit/avatar/profile-image.component';
import { SearchInputComponent } from '@kit/controls/search-input.component';
import { RovingListDirective } from '@kit/lists/roving-list.directive';
import { DIALOG_PARTS } from '@kit/modal/dialog-parts';
import { LoadFailedComponent } from '@kit/panels/load-failed.component';
import { SpinnerComponent } from '@kit/spinner/spinner.component';
import { TabsHeadComponent, TabsHeadItemComponent } from '@kit/tabs/tabs-head.component';
import { FormatDatePipe } from '@kit/text/format-date.pipe';
import { coordinatesOf } from '@widgets/maps/coordinates';
import { MapboxMarkerComponent } from '@widgets/maps/mapbox-marker.component';
import { MapboxComponent } from '@widgets/maps/mapbox.component';
import { LocationList, LocationListType } from './location-list';

/** The dialog with the locations shared in a chat: a list of names beside a map. */
@Component({
  selector: 'app-live-location',
  imports: [
    DIALOG_PARTS,
    FormatDatePipe,
    LoadFailedComponent,
    MapboxComponent,
    MapboxMarkerComponent,
    ProfileImageComponent,
    RovingListDirective,
    SearchInputComponent,
    SpinnerComponent,
    TabsHeadComponent,
    TabsHeadItemComponent,
  ],
  templateUrl: './live-location.component.html',
  styleUrl: './live-location.component.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class LiveLocationComponent implements OnInit {
  readonly chat = input.required<Chat>();
  readonly closed = output<void>();

  protected readonly tabs = [
    { type: LocationListType.Location, text: 'dashboard.chats.sidebar.chatInfo.locations.modal.tabitem' },
    {
      type: LocationListType.LiveLocation,
      text: 'dashboard.chats.sidebar.chatInfo.liveLocations.modal.tabitem',
    },
  ];
  /**
   * The input is handed over as a signal, not as its value, because a required input cannot be
   * read during construction. Creating the list in a field initialiser also gives it the injection
   * context it needs.
   */
  protected readonly list = new LocationList(this.chat);
  /**
   * lastUpdate counts seconds and Date wants milliseconds, so 90 becomes 90000; 0 or a missing
   * value gives null. Comparing by reference works because selectedLocation is taken from this
   * same locations array.
   */
  protected readonly rows = computed(() =>
    this.list.locations().map((location) => ({
      location,
      place: coordinatesOf(location),
      updated: location.lastUpdate ? new Date(location.lastUpdate * 1000) : null,
      isSelected: location === this.list.selectedLocation(),
    })),
  );
  protected readonly center = computed(() => coordinatesOf(this.list.selectedLocation()));
  private readonly map = viewChild.required(MapboxComponent);

  ngOnInit(): void {
    void this.list.listUsersLocations();
  }

  /** Also brings the map back to the selected entry after the user has moved it away. */
  protected selectUser(location: GeoLocation): void {
    this.list.pickedId.set(location.messageId);
    // Without coordinates the entry is still selected, but the map is not flown anywhere. flyTo
    // takes the pair in reverse, second value first.
    const place = coordinatesOf(location);
    if (place) this.map().flyTo(place[1], place[0]);
  }
}
