/** All that the stand-in for a translation service knows: some messages of the demo, without their formatting. */
export const sentences: readonly Record<'en' | 'de' | 'ar', string>[] = [
  {
    de: 'Heute: Borschtsch und frisches Brot, dazu Birnenkompott.',
    en: 'Today: borscht and fresh bread, with stewed pears.',
    ar: 'اليوم: حساء البورش وخبز طازج، ومعهما كومبوت الكمثرى.',
  },
  {
    de: 'Heute: Kürbisrisotto. Wer ein eigenes Rezept hat: am Donnerstag kocht die Leitwarte.',
    en: 'Today: pumpkin risotto. If you have a recipe of your own: the control room cooks on Thursday.',
    ar: 'اليوم: ريزوتو اليقطين. لمن لديه وصفة خاصة: غرفة التحكم تطبخ يوم الخميس.',
  },
  {
    de: 'Heute: Fisch mit Kartoffeln. Vegetarisch: Spinatknödel.',
    en: 'Today: fish with potatoes. Vegetarian: spinach dumplings.',
    ar: 'اليوم: سمك مع البطاطس. للنباتيين: كرات السبانخ.',
  },
  {
    de: 'Heute: Gemüsecurry, Reis, Apfelkuchen.',
    en: 'Today: vegetable curry, rice, apple cake.',
    ar: 'اليوم: كاري الخضار وأرز وكعكة التفاح.',
  },
  {
    de: 'Heute: Linsensuppe oder Nudelauflauf. Die Suppe ist wirklich gut.',
    en: 'Today: lentil soup or pasta bake. The soup is really good.',
    ar: 'اليوم: حساء العدس أو معكرونة بالفرن. الحساء لذيذ حقًا.',
  },
  {
    en: 'The control room cooks? I will bring fire blankets.',
    de: 'Die Leitwarte kocht? Ich bringe Löschdecken mit.',
    ar: 'غرفة التحكم ستطبخ؟ سأحضر بطانيات الإطفاء.',
  },
  {
    de: 'Nacht war ruhig. Ein Baum auf der 20-kV-Leitung bei Wendthof, seit 3:40 wieder frei.',
    en: 'The night was quiet. One tree on the 20 kV line near Wendthof, clear again since 3:40.',
    ar: 'كانت الليلة هادئة. سقطت شجرة على خط 20 كيلوفولت قرب فندتهوف، والخط سالك منذ 3:40.',
  },
  {
    de: 'Wer hat den Kabelsucher? In der Halle liegt nur die Tasche.',
    en: 'Who has the cable locator? There is only its bag in the hall.',
    ar: 'من لديه كاشف الكابلات؟ لا يوجد في القاعة سوى حقيبته.',
  },
  {
    en: 'Morning. Station Elmbrook first, then the two poles at the mill.',
    de: 'Morgen. Zuerst die Station Elmbrook, dann die zwei Masten an der Mühle.',
    ar: 'صباح الخير. محطة إلمبروك أولًا، ثم العمودان عند الطاحونة.',
  },
  {
    ar: 'صباح الخير. هل وصلت مفاتيح غرفة التحكم الجديدة؟',
    en: 'Good morning. Have the keys of the new control room arrived?',
    de: 'Guten Morgen. Sind die Schlüssel für die neue Leitwarte angekommen?',
  },
  {
    ar: 'نعم، هي عند المناوبة الليلية.',
    en: 'Yes, the night shift has them.',
    de: 'Ja, die Nachtschicht hat sie.',
  },
];
