/*
 * Answers the capturer's requests to choose a source. Lists arriving on askUserToChooseScreen$
 * fill a signal, which opens the dialog; the chosen id, or null on closing, goes back through
 * screenChosen$, where getDisplayMedia waits for it. Clearing the lists closes the dialog, and tab
 * and pick are reset for the next request. The component must exist before a request is made, or
 * nobody answers it.
 */
import { ChangeDetectionStrategy, Component, computed, inject, signal } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import type { CaptureSource, CaptureSources } from '@base/shell-bridge';
import { DIALOG_PARTS } from '@kit/modal/dialog-parts';
import { TabsHeadComponent, TabsHeadItemComponent } from '@kit/tabs/tabs-head.component';
import { ScreenCapturerService } from './screen-capturer.service';

/**
 * Up to 6 sources are shown as tiles; from 7 on they become rows beside a preview of the picked
 * one.
 */
const MOST_TILES = 6;

/** Lets a user of the desktop shell pick the screen or window to record or share. */
@Component({
  selector: 'app-screensharing-choose-screen',
  imports: [DIALOG_PARTS, TabsHeadComponent, TabsHeadItemComponent],
  template: `
    @if (screens()) {
      <app-modal [width]="508" (close)="onScreenChosen(null)">
        <app-modal-head>{{ 'dashboard.screencapture.title' | translate }}</app-modal-head>
        <app-modal-content>
          <p>{{ 'dashboard.screencapture.description' | translate }}</p>
          <app-tabs-head>
            @for (tab of tabs; track tab) {
              <app-tabs-head-item [active]="tab === currentTab()" (click)="showTab(tab)">{{
                'dashboard.screencapture.' + tab | translate
              }}</app-tabs-head-item>
            }
          </app-tabs-head>
          <div [class]="isList() ? 'rows' : 'tiles'">
            <div class="sources">
              @for (source of currentTabScreens(); track source.id) {
                <label>
                  <img alt="" [src]="source.thumbnail" />
                  <bdi class="cut" [title]="source.name">{{ source.name }}</bdi>
                  <input
                    type="radio"
                    name="capture-source"
                    [checked]="source.id === currentScreen()?.id"
                    (change)="currentScreen.set(source)"
                  />
                </label>
              } @empty {
                <p>{{ 'dashboard.screencapture.notAvailable.' + currentTab() | translate }}</p>
              }
            </div>
            @if (isList() && currentScreen(); as source) {
              <img class="preview" [alt]="source.name" [src]="source.thumbnail" />
            }
          </div>
        </app-modal-content>
        <app-modal-footer>
          <app-button
            text="dashboard.screencapture.start"
            buttonType="containedButton"
            [disabled]="!currentScreen()"
            (clicked)="onScreenChosen(currentScreen()!.id)"
          />
        </app-modal-footer>
      </app-modal>
    }
  `,
  styleUrl: './screensharing-choose-screen.component.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class ScreensharingChooseScreenComponent {
  private readonly capturer = inject(ScreenCapturerService);

  /**
   * The names also serve as keys of CaptureSources and as endings of the translation keys, so all
   * three must change together.
   */
  protected readonly tabs = ['screens', 'windows'] as const;
  /** The lists of the open request. */
  protected readonly screens = signal<CaptureSources | null>(null);
  protected readonly currentTab = signal<keyof CaptureSources>('screens');
  protected readonly currentTabScreens = computed(() => this.screens()?.[this.currentTab()] ?? []);
  /**
   * Decided for each tab: with 2 screens and 9 windows, the screens are tiles and the windows
   * rows.
   */
  protected readonly isList = computed(() => this.currentTabScreens().length > MOST_TILES);
  /**
   * Null keeps the start button disabled, which is why its handler may read the id without a
   * check.
   */
  protected readonly currentScreen = signal<CaptureSource | null>(null);

  constructor() {
    this.capturer.askUserToChooseScreen$
      .pipe(takeUntilDestroyed())
      .subscribe((sources) => this.screens.set(sources));
  }

  /**
   * The pick goes with the tab, or the start button would capture a source that the open list
   * doesn't show.
   */
  protected showTab(tab: keyof CaptureSources): void {
    this.currentTab.set(tab);
    this.currentScreen.set(null);
  }

  protected onScreenChosen(id: string | null): void {
    // Both closing and starting have to emit here: getDisplayMedia stays pending until an answer
    // comes.
    this.capturer.screenChosen$.next(id);
    this.screens.set(null);
    // This clears the pick too, so the next request opens on the screens with nothing chosen.
    this.showTab('screens');
  }
}
