import { ChangeDetectionStrategy, Component, computed, input, linkedSignal } from '@angular/core';
import { withoutOverrides } from '@base/text/display-text';
import type { LinkPreview } from '@core/models/chats/message';
import { IconComponent } from '@kit/icon/icon.component';

/** Picture, title and description of a linked page. Its height is fixed, whatever the page gave. */
@Component({
  selector: 'app-link-card',
  imports: [IconComponent],
  template: `
    <a target="_blank" rel="noopener noreferrer" [attr.href]="address()" [attr.title]="address()">
      <span class="picture">
        @if (image(); as source) {
          <img alt="" referrerpolicy="no-referrer" [src]="source" (error)="image.set('')" />
        } @else {
          <app-icon icon="link" />
        }
      </span>
      <span class="texts">
        <b class="cut" dir="auto">{{ title() }}</b>
        <span class="description" dir="auto">{{ description() }}</span>
      </span>
    </a>
  `,
  styleUrl: './link-card.component.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class LinkCardComponent {
  readonly link = input.required<LinkPreview>();

  protected readonly image = linkedSignal(() => this.link().image);
  /** The linked page chose where it leads in the end, so only a web address is followed. */
  protected readonly address = computed(() =>
    /^https?:\/\//i.test(this.link().url) ? this.link().url : null,
  );
  protected readonly title = computed(() => withoutOverrides(this.link().title || this.link().url));
  protected readonly description = computed(() => withoutOverrides(this.link().description));
}
