// What each network accepts, and the reasons for refusing a post: either a text in two languages, or a record.
const MB = 1_000_000;
const video = { formats: ['mp4', 'mov'], max_bytes: 300 * MB, min_s: 3 };
const image = { formats: ['jpg', 'png'], max_bytes: 8 * MB, ratios: [0.8, 1.91] };
const anyVideo = { formats: ['MP4', '.mov', 'webm'], max_bytes: 4000 * MB, max_s: 600, min_s: 1 };

export const limitsCatalog = {
  platforms: [
    {
      id: 'instagram',
      label: 'Instagram',
      post: { kinds: ['image', 'carousel'] },
      story: { kinds: ['video', 'image'] },
      reel: { kinds: ['video'] },
      blocked: {
        text: 'Instagram takes no post without a photo or video. / אינסטגרם לא מקבל פוסט בלי תמונה או סרטון.',
      },
      limits: {
        post: { image },
        story: { video: { ...video, max_s: 60 }, image },
        reel: { video: { ...video, max_s: 90 } },
      },
      carousel_max: 10,
    },
    {
      id: 'tiktok',
      label: 'TikTok',
      post: { kinds: ['video', 'carousel'] },
      blocked: {
        text: { en: 'TikTok takes only videos and photos.', he: 'טיקטוק מקבל רק סרטונים ותמונות.' },
        story: { he: 'אין סטורי בטיקטוק.' },
      },
      limits: { post: { video: anyVideo } },
      carousel_max: 35,
    },
    {
      id: 'youtube',
      label: 'YouTube',
      post: { kinds: ['video'] },
      reel: { kinds: ['video'] },
      limits: {
        post: { video: { ...anyVideo, max_s: 43_200 } },
        reel: { video: { ...anyVideo, max_s: 180 } },
      },
    },
    {
      id: 'facebook',
      label: 'Facebook',
      post: {},
      story: { kinds: ['video', 'image'] },
      reel: { kinds: ['video'] },
      limits: { post: { video: anyVideo, image: { formats: ['jpg', 'png'], max_bytes: 10 * MB } } },
      carousel_max: 10,
    },
    {
      id: 'linkedin',
      label: 'LinkedIn',
      post: {},
      limits: { post: { video: anyVideo, image: { formats: ['jpg', 'png'], max_bytes: 5 * MB } } },
      carousel_max: 20,
    },
    {
      id: 'twitter',
      label: 'X',
      post: {},
      limits: { post: { video: { ...video, max_s: 140 } } },
      carousel_max: 4,
    },
    { id: 'threads', label: 'Threads', post: {}, limits: {}, carousel_max: 20 },
  ],
};
