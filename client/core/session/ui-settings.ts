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
