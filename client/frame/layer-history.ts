import {
  APP_BASE_HREF,
  HashLocationStrategy,
  type LocationChangeEvent,
  PlatformLocation,
} from '@angular/common';
import { inject, Injectable } from '@angular/core';
import { BackLayers } from '@kit/overlay/back-layers';

/** Where an entry of the browser's history stands. */
interface Place {
  /** Grows with each entry. */
  at: number;
  /** The first entry of the same page. The ones after it are for the layers over the page. */
  page: number;
  /** The page got its address here. The first entry still has the one before. */
  isRenamed?: true;
}

type EntryState = { place?: Place } | null;

/**
 * Gives each open layer an entry of its own in the browser's history, so that a step back can close it:
 *
 *   at    0        1           2          3
 *         /chats   /contacts   a dialog   a question above it
 *   page  0        1           1          1
 *
 * - A step back leads from 3 to 2, and the question closes. If it stays open, this class steps forward to 3 again.
 * - A question that closes in another way leaves its entry unused: taking it back would take time, and could undo a
 *   click made meanwhile. The next layer or page uses it.
 * - A step back with no layer open passes over the unused entries, to 0.
 */
@Injectable()
export class LayerHistory extends HashLocationStrategy {
  private readonly layers = inject(BackLayers);
  private readonly browser: PlatformLocation;

  private here: Place;
  /** The first and the last known entry of the page that is shown. */
  private first: number;
  private last: number;
  private address: string;
  /** Where a step of this class leads that is still under way. */
  private target?: number;
  private isSteppingBack = false;

  constructor() {
    const browser = inject(PlatformLocation);
    super(browser, inject(APP_BASE_HREF, { optional: true }) ?? undefined);
    this.browser = browser;
    this.here = (browser.getState() as EntryState)?.place ?? { at: 0, page: 0 };
    this.first = this.here.page;
    this.last = this.here.at;
    this.address = browser.href;
    this.layers.onOpen = () => {
      // Adds a new entry instead of returning to a used one, which would restore an old zoom. Not during a step back:
      // the next step would pass over entries that are added then.
      if (!this.isSteppingBack && this.target === undefined) this.last = this.here.at;
      this.provideEntries();
    };
  }

  override onPopState(listener: (event: LocationChangeEvent) => void): void {
    super.onPopState((event) => {
      if (event.type !== 'popstate' || !this.staysOnPage(event.state)) listener(event);
    });
  }

  override pushState(state: unknown, title: string, path: string, query: string): void {
    const isFree = this.isOverPage() && !this.here.isRenamed;
    this.beginPage(isFree ? this.here.at : this.here.at + 1);
    if (isFree) super.replaceState(this.marked(state), title, path, query);
    else super.pushState(this.marked(state), title, path, query);
    this.address = this.browser.href;
    // Most layers close with the page over which they lie.
    setTimeout(() => this.provideEntries());
  }

  override replaceState(state: unknown, title: string, path: string, query: string): void {
    if (this.isOverPage()) this.here = { ...this.here, isRenamed: true };
    super.replaceState(this.marked(state), title, path, query);
    this.address = this.browser.href;
  }

  /** False if the router has to open another page. */
  private staysOnPage(state: EntryState): boolean {
    const from = this.here;
    const ownTarget = this.target;
    this.target = undefined;
    const place = state?.place;
    if (!place) {
      // A typed address or a plain link has made the entry.
      this.beginPage(from.at + 1);
      return false;
    }
    this.here = place;
    if (place.at === ownTarget) {
      this.provideEntries();
      return true;
    }
    if (this.layers.count) {
      this.isSteppingBack = true;
      if (place.at < from.at) this.layers.goBack();
      setTimeout(() => {
        this.isSteppingBack = false;
        this.layers.settle();
        this.provideEntries();
      });
      return true;
    }
    if (place.at < from.at && (place.page === from.page || this.browser.href === this.address)) {
      // Only layers have been there, and they are closed; or it is the page that is shown already.
      this.keepAddress();
      this.historyGo(place.page - 1 - place.at);
      return true;
    }
    this.first = place.page;
    this.last = place.at;
    this.address = this.browser.href;
    return false;
  }

  private isOverPage(): boolean {
    return this.here.at > this.here.page;
  }

  private beginPage(at: number): void {
    this.here = { at, page: at };
    this.first = this.last = at;
    this.address = this.browser.href;
    this.target = undefined;
  }

  /** Goes to the entry of the topmost layer, and adds those that are missing. */
  private provideEntries(): void {
    if (this.target !== undefined) return;
    const wanted = this.first + this.layers.count;
    const known = Math.min(wanted, this.last);
    if (this.here.page !== this.first || this.here.at < known) {
      this.target = known;
      return this.historyGo(known - this.here.at);
    }
    this.keepAddress();
    while (this.here.at < wanted) {
      this.here = { at: this.here.at + 1, page: this.first };
      this.last = this.here.at;
      this.browser.pushState(this.marked(this.browser.getState()), '', this.address);
    }
  }

  /** Updates the entry's address if the page's changed under a layer. */
  private keepAddress(): void {
    if (this.browser.href !== this.address)
      this.browser.replaceState(this.browser.getState(), '', this.address);
  }

  private marked(state: unknown): object {
    return { ...(state as object | null), place: this.here };
  }
}
