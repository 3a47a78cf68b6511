// The languages that avatars speak, and what their visitors read around a call. These words follow the avatar's
// language, not the owner's, so they aren't in the screen's word tables.
import { writingDirection } from '../../../shared/languages.ts';

export const languages = ['he', 'en', 'ar', 'es', 'fr', 'de', 'ru'] as const;

export type AvatarLanguage = (typeof languages)[number];

interface VisitorWords {
  intro: string;
  disclosure: string;
  ended: string;
  permission: string;
  permissionHelp: string;
  permissionReady: string;
  permissionReadyHelp: string;
  permissionDenied: string;
  permissionDeniedHelp: string;
  join: string;
  cancel: string;
  afterTitle: string;
}

const visitorWords: Record<AvatarLanguage, VisitorWords> = {
  he: {
    intro: 'אפשר לדבר, לשאול ולקבל עזרה בשיחה עם האוואטר.',
    disclosure: 'זו שיחה עם דמות שנוצרה באמצעות בינה מלאכותית.',
    ended: 'השיחה הסתיימה. תודה שדיברתם איתנו.',
    permission: 'הכנה לשיחה',
    permissionHelp: 'אפשרו גישה למיקרופון ולמצלמה כדי להתחיל.',
    permissionReady: 'מוכנים לשיחה',
    permissionReadyHelp: 'בדקו שהמיקרופון והמצלמה מתאימים לכם.',
    permissionDenied: 'נדרשת הרשאה למיקרופון ולמצלמה',
    permissionDeniedHelp: 'עדכנו את הרשאות האתר בדפדפן ונסו שוב.',
    join: 'התחלת שיחה',
    cancel: 'ביטול',
    afterTitle: 'תודה על השיחה',
  },
  en: {
    intro: 'Talk, ask questions and get help from this avatar.',
    disclosure: 'You are speaking with an AI-generated character.',
    ended: 'The conversation has ended. Thank you for joining.',
    permission: 'Get ready to talk',
    permissionHelp: 'Allow microphone and camera access to get started.',
    permissionReady: 'Ready to join',
    permissionReadyHelp: 'Check your microphone and camera before joining.',
    permissionDenied: 'Microphone and camera permission needed',
    permissionDeniedHelp: 'Update this site’s permissions in your browser and try again.',
    join: 'Start conversation',
    cancel: 'Cancel',
    afterTitle: 'Thank you for the conversation',
  },
  ar: {
    intro: 'تحدّث واطرح أسئلتك واحصل على المساعدة من هذه الشخصية.',
    disclosure: 'أنت تتحدث مع شخصية مُنشأة بالذكاء الاصطناعي.',
    ended: 'انتهت المحادثة. شكرًا لك.',
    permission: 'الاستعداد للمحادثة',
    permissionHelp: 'اسمح باستخدام الميكروفون والكاميرا للبدء.',
    permissionReady: 'جاهز للانضمام',
    permissionReadyHelp: 'تحقق من الميكروفون والكاميرا قبل الانضمام.',
    permissionDenied: 'يلزم إذن الميكروفون والكاميرا',
    permissionDeniedHelp: 'حدّث أذونات الموقع في المتصفح وحاول مجددًا.',
    join: 'بدء المحادثة',
    cancel: 'إلغاء',
    afterTitle: 'شكرًا على المحادثة',
  },
  es: {
    intro: 'Habla, haz preguntas y recibe ayuda de este avatar.',
    disclosure: 'Estás hablando con un personaje generado por IA.',
    ended: 'La conversación ha terminado. Gracias por participar.',
    permission: 'Prepárate para hablar',
    permissionHelp: 'Permite el acceso al micrófono y a la cámara.',
    permissionReady: 'Listo para entrar',
    permissionReadyHelp: 'Comprueba el micrófono y la cámara antes de entrar.',
    permissionDenied: 'Se necesita permiso para el micrófono y la cámara',
    permissionDeniedHelp: 'Actualiza los permisos de este sitio e inténtalo de nuevo.',
    join: 'Iniciar conversación',
    cancel: 'Cancelar',
    afterTitle: 'Gracias por conversar',
  },
  fr: {
    intro: 'Discutez, posez vos questions et obtenez de l’aide auprès de cet avatar.',
    disclosure: 'Vous parlez avec un personnage généré par intelligence artificielle.',
    ended: 'La conversation est terminée. Merci de votre participation.',
    permission: 'Préparez-vous à discuter',
    permissionHelp: 'Autorisez l’accès au microphone et à la caméra.',
    permissionReady: 'Prêt à rejoindre',
    permissionReadyHelp: 'Vérifiez le microphone et la caméra avant de rejoindre.',
    permissionDenied: 'Autorisation du microphone et de la caméra requise',
    permissionDeniedHelp: 'Modifiez les autorisations du site et réessayez.',
    join: 'Commencer la conversation',
    cancel: 'Annuler',
    afterTitle: 'Merci pour cette conversation',
  },
  de: {
    intro: 'Stelle Fragen und erhalte Hilfe von diesem Avatar.',
    disclosure: 'Du sprichst mit einer KI-generierten Figur.',
    ended: 'Das Gespräch ist beendet. Vielen Dank.',
    permission: 'Bereit für das Gespräch',
    permissionHelp: 'Erlaube den Zugriff auf Mikrofon und Kamera.',
    permissionReady: 'Bereit zum Beitreten',
    permissionReadyHelp: 'Prüfe Mikrofon und Kamera vor dem Beitritt.',
    permissionDenied: 'Mikrofon- und Kamerazugriff erforderlich',
    permissionDeniedHelp: 'Ändere die Website-Berechtigungen und versuche es erneut.',
    join: 'Gespräch starten',
    cancel: 'Abbrechen',
    afterTitle: 'Danke für das Gespräch',
  },
  ru: {
    intro: 'Общайтесь, задавайте вопросы и получайте помощь от этого аватара.',
    disclosure: 'Вы общаетесь с персонажем, созданным искусственным интеллектом.',
    ended: 'Разговор завершён. Спасибо за участие.',
    permission: 'Подготовка к разговору',
    permissionHelp: 'Разрешите доступ к микрофону и камере.',
    permissionReady: 'Можно подключаться',
    permissionReadyHelp: 'Проверьте микрофон и камеру перед подключением.',
    permissionDenied: 'Нужен доступ к микрофону и камере',
    permissionDeniedHelp: 'Измените разрешения сайта в браузере и попробуйте снова.',
    join: 'Начать разговор',
    cancel: 'Отмена',
    afterTitle: 'Спасибо за разговор',
  },
};

/** The words of an avatar's language. Languages that aren't listed get English words. */
export function avatarLocale(code: string) {
  const [base = ''] = code.toLowerCase().split('-');
  const lang = languages.find((known) => known === base) ?? 'en';
  return { lang, dir: writingDirection(lang), words: visitorWords[lang] } as const;
}
