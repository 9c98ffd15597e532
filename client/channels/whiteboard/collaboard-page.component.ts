/*
 * Stacks the head mark above the whiteboard and holds no state itself. Its constructor gives
 * `leaveWithoutTool` a callback that goes to the root address, while the embedded component
 * registers one of its own for the same tool, which closes the board.
 */
import { ChangeDetectionStrategy, Component, inject } from '@angular/core';
import { Router } from '@angular/router';
import { MarketplaceToolsEnum } from '@base/protocol/companies';
import { HeadMarkComponent } from '@kit/layout/head-mark.component';
import { leaveWithoutTool } from '../extensions/marketplace-tool';
import { CollaboardComponent } from './collaboard.component';

/** The whiteboard service as an area of its own. */
@Component({
  selector: 'app-collaboard-page',
  imports: [CollaboardComponent, HeadMarkComponent],
  template: `
    <app-head-mark />
    <app-collaboard />
  `,
  styles: ':host { flex-direction: column; }',
  host: { class: 'sheet' },
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class CollaboardPageComponent {
  constructor() {
    const router = inject(Router);
    leaveWithoutTool(MarketplaceToolsEnum.Collaboard, () => void router.navigateByUrl('/'));
  }
}
