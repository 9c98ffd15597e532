import dayjs from 'dayjs';
import 'dayjs/locale/ar';
import 'dayjs/locale/de';
import type { Language } from './language';

/** Names of days and months in the interface's language. */
export const setDateLanguage = (language: Language): string => dayjs.locale(language);
