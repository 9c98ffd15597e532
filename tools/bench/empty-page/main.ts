import { ChangeDetectionStrategy, Component, provideZonelessChangeDetection } from '@angular/core';
import { bootstrapApplication } from '@angular/platform-browser';

/** The least that an Angular page can do: what the client's start is compared with. */
@Component({
  selector: 'app-root',
  template: `<h1>Ready</h1>`,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
class EmptyPageComponent {}

void bootstrapApplication(EmptyPageComponent, { providers: [provideZonelessChangeDetection()] });
