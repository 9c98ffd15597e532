/*
 * Shows cards, banners, loading indicators, a side panel, slides and a floating window. Nearly
 * everything is fixed in the template. The exception is the progress of one loader, which starts
 * at 0 and is raised by a timer shortly after the component is created, so that the bar can be
 * seen moving.
 */
import { ChangeDetectionStrategy, Component, signal } from '@angular/core';

import { IconComponent } from '../icon/icon.component';
import { AccordionItemComponent } from '../panels/accordion-item.component';
import { AsideTitleComponent } from '../panels/aside-title.component';
import { AsideComponent } from '../panels/aside.component';
import { CardComponent } from '../panels/card.component';
import { InfoBannerComponent } from '../panels/info-banner.component';
import { SliderComponent, SliderItemComponent } from '../panels/slider.component';
import { CircularProgressIndicatorComponent } from '../spinner/circular-progress-indicator.component';
import { LoaderComponent } from '../spinner/loader.component';
import { DraggableWindowComponent } from '../window/draggable-window.component';
import { GallerySectionComponent } from './gallery-section.component';

/**
 * Inside the loop of the circular indicators, progress is the loop's own number and hides the
 * signal of the same name, which the loader above reads as progress(). The indicators get
 * fractions up to 1, whereas the loader gets 60, so the two values are not interchangeable. In the
 * styles, tall has to come after stage, and second after slide: the selectors are equally
 * specific, so the later one wins. A stage with both classes is thus 310 by 180 pixels, not 200 by
 * 90.
 */
@Component({
  selector: 'app-gallery-panels',
  imports: [
    AccordionItemComponent,
    AsideComponent,
    AsideTitleComponent,
    CardComponent,
    CircularProgressIndicatorComponent,
    DraggableWindowComponent,
    GallerySectionComponent,
    IconComponent,
    InfoBannerComponent,
    LoaderComponent,
    SliderComponent,
    SliderItemComponent,
  ],
  template: `
    <app-gallery-section name="Cards and banners">
      <app-card title="kit.menu" [counter]="5" description="kit.tooltip">
        <app-info-banner text="This channel follows a contact group. Members are managed there." />
      </app-card>
      <app-card description="kit.tooltip" [width]="{ value: 240, type: 'px' }">
        <app-accordion-item title="Open at the start" [showContent]="true"
          ><p>Its content.</p></app-accordion-item
        >
        <app-accordion-item title="Closed at the start"><p>Its content.</p></app-accordion-item>
      </app-card>
    </app-gallery-section>

    <app-gallery-section name="Loading">
      <div class="stage"><app-loader /></div>
      <div class="stage"><app-loader [showBar]="true" [progress]="progress()" /></div>
      @for (progress of [0.25, 0.6, 1]; track progress) {
        <app-circular-progress-indicator [progress]="progress" />
      }
      <div class="skeletons"><i class="skeleton"></i><i class="skeleton"></i></div>
    </app-gallery-section>

    <app-gallery-section name="Side panel, slides, floating window">
      <div class="stage tall">
        <app-aside>
          <app-aside-title [showBackButton]="true" [showAddButton]="true">
            Channel info
            <app-icon withIcon="yes" icon="notificationBell" />
          </app-aside-title>
          <p>Everything about this channel.</p>
        </app-aside>
      </div>
      <div class="stage tall">
        <app-slider [autoplay]="10">
          <app-slider-item><div class="slide"></div></app-slider-item>
          <app-slider-item><div class="slide second"></div></app-slider-item>
        </app-slider>
      </div>
      <div class="stage tall"><app-draggable-window>Drag me</app-draggable-window></div>
    </app-gallery-section>
  `,
  styles: `
    :host {
      display: contents;
    }

    .stage {
      position: relative;
      width: 200px;
      height: 90px;
      border-radius: var(--radius-l);
      background: var(--sunken);
    }

    .tall {
      width: 310px;
      max-width: 100%;
      height: 180px;
    }

    .slide {
      height: 100%;
      border-radius: var(--radius-l);
      background: var(--grey-800);
    }

    .second {
      background: var(--grey-700);
    }

    .skeletons {
      display: grid;
      gap: var(--space-2);
    }

    .skeletons > i {
      width: 120px;
      height: 10px;
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class PanelsSectionComponent {
  /** A loader begins at 0, whatever it is given. */
  protected readonly progress = signal(0);

  constructor() {
    // The delay of half a second lets the loader be drawn at 0 first; setting 60 right here in the
    // constructor would make it the first value the loader receives. Because progress is a signal,
    // the change reaches the template despite OnPush, with no further call. The timer runs once,
    // so the bar stays at 60.
    setTimeout(() => this.progress.set(60), 500);
  }
}
