/*
 * Puts the gallery's sections on one page and lets the viewer switch theme and language through
 * links. A link changes only the query parameters. The inputs theme and lang bear the same names,
 * and two effects carry their values over to the theme service, the translations and the root
 * element of the document. The component also provides fixed answers for two services, which the
 * sections beneath it receive on injection.
 */
import { ChangeDetectionStrategy, Component, DOCUMENT, effect, inject, input } from '@angular/core';
import { RouterLink } from '@angular/router';
import { TranslateService } from '@ngx-translate/core';
import { NEVER, of } from 'rxjs';

import { OnlineStatusService } from '@core/services/online-status.service';

import { UserVerification } from '../avatar/avatar-services';
import { ActiveThemeService } from '../theme/active-theme.service';
import { BasicsSectionComponent } from './basics-section.component';
import { ControlsSectionComponent } from './controls-section.component';
import { FieldsSectionComponent } from './fields-section.component';
import { KeysSectionComponent } from './keys-section.component';
import { ListsSectionComponent } from './lists-section.component';
import { OverlaysSectionComponent } from './overlays-section.component';
import { PanelsSectionComponent } from './panels-section.component';
import { PeopleSectionComponent } from './people-section.component';
import { PickersSectionComponent } from './pickers-section.component';
import { TablesSectionComponent } from './tables-section.component';
import { galleryTexts } from './texts';

/** Every component of the kit in its states, for the people who build screens. Only development builds reach it. */
@Component({
  selector: 'app-gallery',
  imports: [
    BasicsSectionComponent,
    ControlsSectionComponent,
    FieldsSectionComponent,
    KeysSectionComponent,
    ListsSectionComponent,
    OverlaysSectionComponent,
    PanelsSectionComponent,
    PeopleSectionComponent,
    PickersSectionComponent,
    RouterLink,
    TablesSectionComponent,
  ],
  template: `
    <nav>
      @for (choice of choices; track choice.name) {
        <a class="link" routerLink="." queryParamsHandling="merge" [queryParams]="choice.queryParams">{{
          choice.name
        }}</a>
      }
    </nav>
    <app-gallery-basics />
    <app-gallery-controls />
    <app-gallery-fields />
    <app-gallery-lists />
    <app-gallery-tables />
    <app-gallery-pickers />
    <app-gallery-people />
    <app-gallery-keys />
    <app-gallery-panels />
    <app-gallery-overlays />
  `,
  styles: `
    :host {
      display: grid;
      gap: var(--space-4);
      max-width: 1280px;
      margin-inline: auto;
      padding: var(--space-4);
    }

    nav {
      display: flex;
      gap: var(--space-4);
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
  providers: [
    { provide: OnlineStatusService, useValue: { onlineStatusUpdates: () => NEVER } },
    { provide: UserVerification, useValue: { changes$: of([]), isVerified: () => Promise.resolve(true) } },
  ],
})
export class GalleryComponent {
  /**
   * Any value but dark, a missing one included, leads to the default theme.
   */
  readonly theme = input<string>();
  readonly lang = input<string>();
  private readonly themes = inject(ActiveThemeService);
  private readonly translations = inject(TranslateService);
  private readonly root = inject(DOCUMENT).documentElement;

  /**
   * Each link sets one parameter and merges it with those already present: choosing Dark at
   * lang=ar keeps the Arabic page and adds theme=dark. The names are the track keys of the loop,
   * so they must differ.
   */
  protected readonly choices = [
    { name: 'Light', queryParams: { theme: 'default' } },
    { name: 'Dark', queryParams: { theme: 'dark' } },
    { name: 'English', queryParams: { lang: 'en' } },
    { name: 'Deutsch', queryParams: { lang: 'de' } },
    { name: 'العربية', queryParams: { lang: 'ar' } },
  ];

  constructor() {
    // The theme has to be set first, as className is read from the same service afterwards. The
    // assignment replaces all classes of the root element, so a class put there by other code is
    // lost whenever this runs.
    effect(() => {
      this.themes.theme = this.theme() === 'dark' ? 'dark' : 'default';
      this.root.className = this.themes.className;
    });
    // Runs again when lang changes. A missing value means en.
    effect(() => {
      const language = this.lang() ?? 'en';
      // The gallery's own texts are added once use() has delivered the language, and the last
      // argument, true, merges them into its texts instead of replacing those. The constant
      // language keeps a late answer with the language it was asked for, even if lang has changed
      // meanwhile.
      this.translations
        .use(language)
        .subscribe(() => this.translations.setTranslation(language, galleryTexts(language), true));
      this.root.lang = language;
      // Of the languages offered, only ar runs from right to left. Setting ltr otherwise matters
      // too, since it turns the page back after Arabic.
      this.root.dir = language === 'ar' ? 'rtl' : 'ltr';
    });
  }
}
