/*
 * Starts a page of its own that shows the interface pieces by section, with a choice of theme and
 * language. The chosen tab picks a component from `SECTIONS`, and the locale sets both the words
 * and the direction of everything inside. The stand-alone page must supply `ostrelAPI` itself,
 * which is done before the first drawing.
 */
import { Direction } from 'radix-ui';
import { StrictMode, useState } from 'react';
import { createRoot } from 'react-dom/client';
import { directionOf, setLocale, useI18n } from '../../i18n/index.ts';
import { Choice, Icon, type IconName, PageFrame, Toasts, Tooltips } from '../index.ts';
import { shapes } from '../shapes.ts';
import { Controls } from './controls.tsx';
import { Data } from './data.tsx';
import { Forms } from './forms.tsx';
import { States } from './states.tsx';
import { LANGUAGES, useWords } from './words.ts';

const THEMES = [
  { value: 'light', label: 'Light' },
  { value: 'dark', label: 'Dark' },
  { value: 'github-light', label: 'Cool' },
  { value: 'solarized-light', label: 'Warm' },
];

/**
 * Goes through `shapes` itself, so an icon added there appears here with no further step.
 */
function Icons() {
  return (
    <div className="tools icons">
      {(Object.keys(shapes) as IconName[]).map((name) => (
        <span key={name}>
          <Icon name={name} size={20} />
          {name}
        </span>
      ))}
    </div>
  );
}

/**
 * The keys are also the tabs' values and, through `w[value]`, their labels: a new section needs an
 * entry of the same name in the samples of `words.ts`. Their order here is the order of the tabs.
 */
const SECTIONS = { controls: Controls, forms: Forms, data: Data, states: States, icons: Icons };
type SectionName = keyof typeof SECTIONS;

/** All pieces, to look at while working on them: `npx vite`, then /ui/gallery/. No part of the application. */
function Gallery() {
  const { t, locale } = useI18n();
  const w = useWords();
  const [theme, setTheme] = useState('light');
  const [section, setSection] = useState<SectionName>('controls');
  // Set while drawing, on the element above React's root. Doing it twice, as `StrictMode` does in
  // development, changes nothing.
  document.documentElement.dataset.theme = theme;
  // The capital letter matters: JSX would take `<section>` for an HTML element. Another tab means
  // another component type, so the state of the section left behind is lost.
  const Section = SECTIONS[section];
  const tabs = (Object.keys(SECTIONS) as SectionName[]).map((value) => ({ value, label: w[value] }));
  return (
    <Direction.Provider dir={directionOf(locale)}>
      <PageFrame
        title={w.title}
        description={w.about}
        actions={
          <>
            <Choice label="Theme" value={theme} onChange={setTheme} options={THEMES} />
            <Choice label="Language" value={locale} onChange={setLocale} options={LANGUAGES} />
          </>
        }
        tabs={{ value: section, onChange: setSection, tabs }}
      >
        <Section />
      </PageFrame>
      <Toasts closeLabel={t('common.close')} />
      <Tooltips />
    </Direction.Provider>
  );
}

// There is no application around this page, and the pieces ask it for one thing only.
Object.assign(window, { ostrelAPI: { copyToClipboard: (text: string) => navigator.clipboard.writeText(text) } });
// Not waited for: the drawing below is started right after the call.
setLocale('en');

/**
 * The check also narrows the type, as `createRoot` takes no null; without the element nothing is
 * drawn.
 */
const root = document.getElementById('root');
if (root) {
  createRoot(root).render(
    <StrictMode>
      <Gallery />
    </StrictMode>,
  );
}
