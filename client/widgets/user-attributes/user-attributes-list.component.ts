/*
 * Loads the attributes of one user and turns the flat answer into groups by organisation, which
 * the template renders as cards. A change of the user id starts a new request; the groups follow
 * from its answer and from the companies in the store. The number of groups goes out to the
 * parent, which can thus react to an empty list.
 */
import { ChangeDetectionStrategy, Component, computed, effect, inject, input, output } from '@angular/core';
import { rxResource } from '@angular/core/rxjs-interop';
import { UsersService } from '@api/users/users.service';
import { ApiError } from '@core/request/api-error';
import { selectCompanies } from '@core/store/companies';
import { Store } from '@ngrx/store';
import { TranslatePipe } from '@ngx-translate/core';

/** What a person's organisations say about them, such as room or telephone: one card for each organisation. */
@Component({
  selector: 'app-user-attributes-list',
  imports: [TranslatePipe],
  template: `
    @if (groups().length) {
      @if (headline()) {
        <hr />
      }
      @if (title()) {
        <h2>{{ title() }}</h2>
      }
      @if (description()) {
        <p>{{ description() }}</p>
      }
      @for (group of groups(); track group.companyId) {
        <section>
          @if (group.companyName) {
            <h3>
              <bdi>{{ group.companyName }}</bdi>
            </h3>
          }
          <dl>
            @for (attribute of group.attributes; track $index) {
              <div>
                <dt>
                  <bdi>{{ attribute.name }}</bdi>:
                </dt>
                @if (attribute.value) {
                  <dd>
                    <bdi>{{ attribute.value }}</bdi>
                  </dd>
                } @else {
                  <dd class="missing">{{ 'dashboard.contacts.userInfos.noAttributeValue' | translate }}</dd>
                }
              </div>
            }
          </dl>
        </section>
      }
    }
  `,
  styleUrl: './user-attributes-list.component.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
  host: { '[attr.title]': 'null' },
})
export class UserAttributesListComponent {
  readonly userId = input<number | null>();
  /** Begins with a line. */
  readonly headline = input(false);
  /** Already translated, like the description. */
  readonly title = input<string | null>();
  readonly description = input<string | null>();
  /** The number of cards. */
  readonly userAttrGroupedSize = output<number>();
  private readonly users = inject(UsersService);

  private readonly companies = inject(Store).selectSignal(selectCompanies);
  private readonly answer = rxResource({
    // Undefined keeps the resource idle, so a missing id or 0 sends no request.
    params: () => this.userId() || undefined,
    stream: ({ params }) => this.users.listUsersAttributes(params),
  });
  /**
   * The name is looked up in the store and may be undefined for an organisation not found there;
   * the card then has no heading.
   */
  protected readonly groups = computed(() => {
    // There is no value before the first answer, which counts as an empty list.
    const answer = this.answer.value() ?? [];
    // A failed request can arrive as an ordinary value; it shows no cards.
    const attributes = answer instanceof ApiError ? [] : answer;
    // Each organisation once, in numeric order: ids 10, 9, 10 give 9, 10. The default sort would
    // compare them as text and put 10 first.
    return [...new Set(attributes.map(({ companyId }) => Number(companyId)))]
      .sort((a, b) => a - b)
      .map((companyId) => ({
        companyId,
        companyName: this.companies().find(({ id }) => id === companyId)?.name,
        attributes: attributes.filter((attribute) => attribute.companyId === companyId),
      }));
  });

  constructor() {
    // Runs again whenever the groups are computed anew, so the parent also hears 0 while the
    // answer is pending, and may hear the same number twice.
    effect(() => this.userAttrGroupedSize.emit(this.groups().length));
  }
}
