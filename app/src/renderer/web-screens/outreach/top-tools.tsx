// This screen's own theme and language. They don't change the rest of the window.
import { useState } from 'react';
import { searchable } from '../../words/searchable.ts';
import { Icon, Popover } from '../kit/index.ts';
import { useI18n, useWebScreenTheme } from '../runtime/index.ts';

export function ThemeToggleButton() {
  const { say } = useI18n();
  const { isDark, toggle } = useWebScreenTheme();
  const label = isDark ? say('Light mode') : say('Dark mode');
  return (
    <button type="button" className="ghost" aria-label={label} data-tip={label} onClick={toggle}>
      <Icon name={isDark ? 'sun' : 'moon'} />
    </button>
  );
}

export function LanguagePicker() {
  const { t, lang, setLang, LANGUAGES } = useI18n();
  const [search, setSearch] = useState('');
  const own = LANGUAGES.find(({ code }) => code === lang)?.label ?? '';
  const wanted = searchable(search.trim());
  const found = LANGUAGES.filter((one) =>
    searchable(`${one.code} ${one.label} ${one.english} ${one.search}`).includes(wanted),
  );
  return (
    <Popover
      className="ghost"
      aria-label={`${t('settings.language')}: ${own}`}
      data-tip={t('settings.language')}
      onClick={() => setSearch('')}
      face={
        <>
          <Icon name="globe" />
          {own}
        </>
      }
    >
      {(close) => (
        <>
          <input
            autoFocus
            type="search"
            aria-label={t('settings.searchLanguage')}
            placeholder={t('settings.searchLanguage')}
            value={search}
            onChange={({ target }) => setSearch(target.value)}
          />
          <ul className="aud-languages">
            {found.map(({ code, label }) => (
              <li key={code}>
                <button
                  type="button"
                  className="ghost"
                  lang={code}
                  aria-current={code === lang || undefined}
                  onClick={() => {
                    close();
                    void setLang(code);
                  }}
                >
                  {label}
                  {code === lang && <Icon name="check" size={14} />}
                </button>
              </li>
            ))}
          </ul>
          {!found.length && <p className="muted">{t('settings.noLanguagesFound')}</p>}
        </>
      )}
    </Popover>
  );
}
