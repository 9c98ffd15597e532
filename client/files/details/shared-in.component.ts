import { ChangeDetectionStrategy, Component, inject, input } from '@angular/core';
import { toObservable, toSignal } from '@angular/core/rxjs-interop';
import { RouterLink } from '@angular/router';
import { ApiError } from '@core/request/api-error';
import { ProfileImageComponent } from '@kit/avatar/profile-image.component';
import { IconComponent } from '@kit/icon/icon.component';
import { RovingListDirective } from '@kit/lists/roving-list.directive';
import { SentFilesService } from '@messaging/chats/sent-files.service';
import { TranslatePipe } from '@ngx-translate/core';
import { map, startWith, switchMap } from 'rxjs';
import { formatTime } from '../storage/storage-items';

/** The chats that a file was sent to. */
@Component({
  selector: 'app-shared-in',
  imports: [IconComponent, ProfileImageComponent, RouterLink, RovingListDirective, TranslatePipe],
  template: `
    @if (sharedIn().length) {
      <h4>{{ 'dashboard.cloud.cloudRight.cloudRightInfo.sharedIn' | translate }}</h4>
      <ul appRovingList>
        @for (chat of sharedIn(); track chat) {
          <li>
            <a [routerLink]="['/chats/messages', chat.type, chat.id]">
              <span class="picture" aria-hidden="true">
                @if (chat.type === 'channel') {
                  <app-profile-image [chat]="chat" [sizePx]="40" />
                } @else {
                  @for (member of chat.members.slice(0, 2); track member.id) {
                    <app-profile-image [user]="member" [sizePx]="$count > 1 ? 26 : 40" />
                  }
                  @if (chat.members.length > 3) {
                    <app-icon icon="moreHorizontal" />
                  }
                }
              </span>
              <span class="lines">
                <span class="name cut" dir="auto">{{ chat.name }}</span>
                <small
                  >{{ 'dashboard.cloud.cloudRight.cloudRightInfo.sharedIn.datePrefix' | translate }}
                  <bdi>{{ formatTime(chat.sharedAt) }}</bdi></small
                >
              </span>
            </a>
          </li>
        }
      </ul>
    }
  `,
  styles: `
    h4 {
      margin: var(--space-3) var(--space-2) var(--space-2);
      padding-block-start: var(--space-5);
      border-block-start: 1px solid var(--line);
      color: var(--text-faint);
      font: var(--type-note);
      font-weight: 600;
    }

    a {
      display: flex;
      align-items: center;
      gap: var(--space-3);
      height: 56px;
      padding-inline: var(--space-2);
      border-radius: var(--radius-m);
    }

    a:hover {
      background: var(--hover);
    }

    .picture {
      position: relative;
      flex: none;
      width: 40px;
      height: 40px;
    }

    .picture > :not(:first-child) {
      position: absolute;
      inset-block-end: 0;
      inset-inline-end: 0;
    }

    .picture > app-icon:last-child {
      inset-block-start: -2px;
      width: 14px;
      height: 14px;
    }

    .lines {
      display: grid;
    }

    .name {
      font: var(--type-label);
    }

    small {
      color: var(--text-faint);
      font: var(--type-meta);
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class SharedInComponent {
  readonly fileId = input.required<number>();
  private readonly sentFiles = inject(SentFilesService);

  protected readonly formatTime = formatTime;
  protected readonly sharedIn = toSignal(
    toObservable(this.fileId).pipe(
      switchMap((id) =>
        this.sentFiles.chatsWith(id).pipe(
          map((chats) => (chats instanceof ApiError ? [] : chats)),
          startWith([]),
        ),
      ),
    ),
    { initialValue: [] },
  );
}
