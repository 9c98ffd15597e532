/*
 * Looks up the icon name of a file type in a fixed table and draws the match in the given size and
 * colour.
 */
import { ChangeDetectionStrategy, Component, computed, input } from '@angular/core';

import type { TypeRef } from '@core/models/files/file-types';

import { IconBaseEnum } from '../icon/icon-table';
import { IconComponent } from '../icon/icon.component';

/**
 * Undefined is part of the value type, so that a lookup has to provide for names that are missing
 * here.
 */
const icons: Readonly<Record<string, IconBaseEnum | undefined>> = {
  pdf: IconBaseEnum.Pdf,
  photo: IconBaseEnum.Photo,
  movie: IconBaseEnum.Movie,
  text: IconBaseEnum.FileText,
  'file-zip': IconBaseEnum.FileZip,
  'cloud-folder': IconBaseEnum.CloudFolder,
  'sync-folder': IconBaseEnum.SyncFolder,
  music: IconBaseEnum.Music,
  program: IconBaseEnum.Programm,
};

/** The icon of a file type. */
@Component({
  selector: 'app-type-ref-icon',
  imports: [IconComponent],
  template: `
    <app-icon [icon]="icon()" [style.width]="width()" [style.height]="height()" [style.fill]="fill()" />
  `,
  styles: `
    :host {
      display: inline-flex;
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class TypeRefIconComponent {
  readonly typeRef = input<Pick<TypeRef, 'icon'> | null>();
  readonly width = input('24px');
  readonly height = input('24px');
  readonly fill = input('var(--icon-color)');

  /**
   * A null reference and a name missing from the table both end at File: "movie" gives Movie,
   * "unheard-of" gives File.
   */
  protected readonly icon = computed(() => icons[this.typeRef()?.icon ?? ''] ?? IconBaseEnum.File);
}
