/*
 * Edits the invitations of the survey form that it is given, writing straight into that object
 * rather than emitting changes. Channels are loaded once as a list, reduced to those that can
 * still be invited and match the search, and then split by whether they are chosen. The ids of the
 * chosen channels are mirrored in a signal, which `onSelect` renews after each change so that the
 * derived lists follow.
 */
import { NgTemplateOutlet } from '@angular/common';
import {
  ChangeDetectionStrategy,
  Component,
  computed,
  inject,
  input,
  linkedSignal,
  signal,
} from '@angular/core';
import { contains } from '@base/text/searching';
import { ChannelsService } from '@api/channels/channels.service';
import { SurveyInviteType } from '@api/surveys/survey.service';
import type { Chat } from '@core/models/chats/chat';
import { ApiError } from '@core/request/api-error';
import { TolvarinService } from '@core/session/tolvarin.service';
import { selectPermissions } from '@core/store/permissions';
import { ChipContainerComponent } from '@kit/chips/chip-container.component';
import { CheckboxComponent } from '@kit/controls/checkbox.component';
import { SearchInputComponent } from '@kit/controls/search-input.component';
import { SearchSelectComponent } from '@kit/controls/search-select.component';
import { IconComponent } from '@kit/icon/icon.component';
import { loadedList } from '@kit/lists/loaded-list';
import { RowWindowDirective } from '@kit/lists/row-window.directive';
import { SelectScrollerItemComponent } from '@kit/lists/select-scroller-item.component';
import { SelectScrollerComponent } from '@kit/lists/select-scroller.component';
import { SelectionListComponent, SelectionListItemComponent } from '@kit/lists/selection-list.component';
import { LoadFailedComponent } from '@kit/panels/load-failed.component';
import { SpinnerComponent } from '@kit/spinner/spinner.component';
import { TabsHeadComponent, TabsHeadItemComponent } from '@kit/tabs/tabs-head.component';
import { ContactGroupNamePipe } from '@kit/text/contact-group-name.pipe';
import { Store } from '@ngrx/store';
import { TranslatePipe } from '@ngx-translate/core';
import { UserPickerComponent } from '@widgets/user-picker/user-picker.component';
import { type Observable, map } from 'rxjs';
import { SurveyPeopleComponent } from '../survey-people.component';
import type { SurveyForm } from './survey-form';

/** The channels that the user can invite: those of the active organisation in which they may write. */
export function injectWritableChannels(): () => Observable<Chat[] | ApiError> {
  // The services are taken here, so this function must be called in an injection context. The
  // function it returns can run later, and reads the active company anew at each call.
  const channels = inject(ChannelsService);
  const session = inject(TolvarinService);
  // There must be an active company by the time this runs. A failed request travels on as an
  // ApiError value instead of an exception, so the filter has to step around it.
  return () =>
    channels
      .channelsSubscripted(session.company!.id)
      .pipe(
        map((all) => (all instanceof ApiError ? all : all.filter(({ membership }) => membership?.canWrite))),
      );
}

/** Chooses whom a survey invites: either people or channels. A running survey can only gain more of its kind. */
@Component({
  selector: 'app-invite-panel',
  imports: [
    CheckboxComponent,
    ChipContainerComponent,
    ContactGroupNamePipe,
    IconComponent,
    LoadFailedComponent,
    NgTemplateOutlet,
    RowWindowDirective,
    SearchInputComponent,
    SearchSelectComponent,
    SelectScrollerComponent,
    SelectScrollerItemComponent,
    SelectionListComponent,
    SelectionListItemComponent,
    SpinnerComponent,
    SurveyPeopleComponent,
    TabsHeadComponent,
    TabsHeadItemComponent,
    TranslatePipe,
    UserPickerComponent,
  ],
  templateUrl: './invite-panel.component.html',
  styleUrl: './fields.css',
  styles: `
    /* A long list scrolls by itself. */
    .fields.bounded {
      height: 100%;
      max-height: 100vh;
    }
    .bounded > app-user-picker,
    .bounded > app-select-scroller {
      flex: 1;
      min-height: 280px;
    }
    .channel {
      display: flex;
      align-items: center;
      gap: var(--space-3);
      width: 100%;
      height: 40px;
    }
    .channel app-checkbox {
      margin-inline-start: auto;
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class InvitePanelComponent {
  readonly form = input.required<SurveyForm>();
  protected readonly permissions = inject(Store).selectSignal(selectPermissions);

  protected readonly kinds = [SurveyInviteType.Channels, SurveyInviteType.Users];
  protected readonly availableChannels = loadedList<Chat>(injectWritableChannels());
  protected readonly searchText = signal('');
  /**
   * A comma separates alternatives: 'news, sport' keeps the channels whose name contains either
   * word. Blank parts are dropped, so ' , ' counts as no search and keeps all of them.
   */
  protected readonly filteredChannels = computed(() => {
    const parts = this.searchText()
      .split(',')
      .map((part) => part.trim())
      .filter(Boolean);
    // Channels that the survey has already invited are left out altogether, so they can be neither
    // chosen twice nor taken back here.
    return this.availableChannels
      .items()
      .filter((channel) => !this.form().alreadyInvitedChannels.some(({ id }) => id === channel.id))
      .filter(({ name }) => !parts.length || parts.some((part) => contains(name, part)));
  });

  /**
   * Starts from the form and is computed anew when another form is passed in. After a change of
   * `form.channels`, `onSelect` sets it by hand. A set keeps the lookup for each channel cheap in
   * long lists.
   */
  private readonly chosenIds = linkedSignal(() => new Set(this.form().channels.map(({ id }) => id)));
  /**
   * The matching channels that are still to be chosen. A channel moves out of this list as soon as
   * `onSelect` renews the ids.
   */
  protected readonly otherChannels = computed(() =>
    this.filteredChannels().filter(({ id }) => !this.chosenIds().has(id)),
  );

  /**
   * A search typed for one kind makes no sense for the other, so it is cleared. What has been
   * chosen under the other tab stays in the form.
   */
  protected changeActiveTab(kind: SurveyInviteType): void {
    this.form().activeInvitingTab = kind;
    this.searchText.set('');
  }

  protected isChannelSelected(channel: Chat): boolean {
    return this.chosenIds().has(channel.id);
  }

  /**
   * Toggles the channel. With channels 4 and 9 chosen, selecting 4 leaves 9, and selecting 4 again
   * gives 9, 4. The form gets a new array each time, so an array that someone else holds is not
   * changed.
   */
  protected onSelect(channel: Chat): void {
    const form = this.form();
    form.channels = this.isChannelSelected(channel)
      ? form.channels.filter(({ id }) => id !== channel.id)
      : [...form.channels, channel];
    // Must come after the assignment above, since it reads the form's new channels. Without it the
    // check marks and `otherChannels` would keep the former choice.
    this.chosenIds.set(new Set(form.channels.map(({ id }) => id)));
  }
}
