export enum OnDoubleClickEnum {
  Answer = 'answer',
  Like = 'like',
  Nothing = 'nothing',
}

export interface ClientUISettings {
  customSortingConfig: { order: 'asc' | 'desc'; criteria: string; criteriaKey: string };
  /** "auto" follows the system */
  appearance: 'dark' | 'default' | 'auto';
}

export const defaultClientUISettings: ClientUISettings = {
  customSortingConfig: { order: 'desc', criteria: 'created', criteriaKey: 'uploaded' },
  appearance: 'auto',
};

export interface PreferredDevices {
  audioInputId: string | null;
  videoInputId: string | null;
  audioOutputId: string | null;
}

/** Which events the calendar shows. The maps go by id; what they do not name is shown. */
export interface EventFilterCriteria {
  privateEvents: boolean;
  channels: Record<string, boolean>;
  companies: Record<string, boolean>;
}

/** A colour that a developer has changed. */
export interface PaletteEntry {
  propName: string;
  hexCode: string;
}
