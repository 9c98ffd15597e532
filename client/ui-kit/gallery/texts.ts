/*
 * Turns one table of words into the translations of a single language. The other sections reach
 * the words through keys with the prefix "kit.", such as "kit.save" on the item selector and
 * "kit.stay" on a table button.
 */
import type { TranslationObject } from '@ngx-translate/core';

/** The words of the gallery; it is no part of the product and keeps them out of the product's files. */
const words: Record<string, [en: string, de: string, ar: string]> = {
  save: ['Save', 'Speichern', 'حفظ'],
  cancel: ['Cancel', 'Abbrechen', 'إلغاء'],
  leave: ['Leave channel', 'Kanal verlassen', 'مغادرة القناة'],
  stay: ['Stay', 'Bleiben', 'البقاء'],
  tooltip: ['Keeps your changes', 'Behält deine Änderungen', 'يحفظ تغييراتك'],
  dialog: ['Dialog', 'Dialog', 'نافذة حوار'],
  longDialog: ['Long dialog', 'Langer Dialog', 'نافذة حوار طويلة'],
  bottomSheet: ['Bottom sheet', 'Von unten', 'لوحة سفلية'],
  question: ['Question', 'Frage', 'سؤال'],
  layer: ['Full window', 'Ganzes Fenster', 'ملء النافذة'],
  menu: ['Menu', 'Menü', 'قائمة'],
  popover: ['Explain', 'Erklären', 'شرح'],
  compare: ['Compare keys', 'Schlüssel vergleichen', 'مقارنة المفاتيح'],
  empty: ['Never shown', 'Nie zu sehen', 'لا يظهر'],
};

/**
 * The language list has to keep the order of the tuples: "de" is at index 1, so "kit.save" becomes
 * "Speichern". Another language gives index -1 and leaves the keys with undefined.
 */
export const galleryTexts = (language: string): TranslationObject =>
  Object.fromEntries(
    Object.entries(words).map(([key, texts]) => [`kit.${key}`, texts[['en', 'de', 'ar'].indexOf(language)]]),
  );
