// An email as a harmless document: no scripts, forms or links, and images only if the owner wants them.
import DOMPurify from 'dompurify';

const FORBIDDEN =
  'script iframe object embed form input button textarea select link meta base svg math'.split(' ');
const FORBIDDEN_ATTRIBUTES = 'href srcset action formaction poster background'.split(' ');

export function emailPreviewDocument(html: string, showsImages: boolean): string {
  if (!DOMPurify.isSupported) return '';
  const clean = DOMPurify.sanitize(html, {
    FORBID_TAGS: FORBIDDEN,
    FORBID_ATTR: showsImages ? FORBIDDEN_ATTRIBUTES : [...FORBIDDEN_ATTRIBUTES, 'src'],
    WHOLE_DOCUMENT: false,
    FORCE_BODY: true, // otherwise the styles at the beginning of the email are dropped
  });
  const images = showsImages ? 'https: data:' : "'none'";
  return `<!doctype html><html><head><meta charset="utf-8"><meta http-equiv="Content-Security-Policy" content="default-src 'none'; style-src 'unsafe-inline'; img-src ${images}; form-action 'none'; base-uri 'none'"><style>body{font:15px/1.6 Arial,sans-serif;margin:20px;overflow-wrap:anywhere;color:#222;background:#fff}img,table{max-width:100%}</style></head><body dir="auto">${clean}</body></html>`;
}
