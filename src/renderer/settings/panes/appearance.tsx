/*
 * Lets the user choose theme, font, corners, graphics acceleration and how a model's thoughts are
 * shown. The pane keeps no state of its own: values come in through hooks, and a change goes to
 * the matching setter, after which the hooks supply the new value. Acceleration is the exception,
 * as `StoredSwitch` reads and writes it through the window's API.
 */
import { useI18n } from '../../i18n/index.ts';
import { Choice, Field, Icon, Switch } from '../../ui/index.ts';
import { changeAppearance, FONT_OPTIONS, THEMES, type ThemeChoice, useAppearance } from '../appearance.ts';
import { REASONING_DISPLAY_MODES, setReasoningDisplay, useReasoningDisplay } from '../reasoning-display.ts';
import { StoredSwitch } from '../stored-switch.tsx';

/**
 * Each change of appearance sends only the field that was touched. The acceleration switch is on
 * only for the preference `auto`; turning it off writes `off`.
 */
export function AppearancePane() {
  const { t } = useI18n();
  const { theme, font, rounded } = useAppearance();
  const reasoning = useReasoningDisplay();
  // "System" comes first, before the fixed themes. `as const` keeps its id and label key as
  // literal types; widened to `string`, they would no longer fit `ThemePreview` and the typed
  // keys.
  const themes = [{ id: 'system', labelKey: 'settings.theme.system' } as const, ...THEMES];
  return (
    <>
      <Field group label={t('settings.theme.label')}>
        <Choice
          className="themes"
          value={theme}
          onChange={(next) => changeAppearance({ theme: next })}
          options={themes.map(({ id, labelKey }) => ({
            value: id,
            className: 'theme',
            label: (
              <>
                <ThemePreview theme={id} />
                {id === theme && <Icon name="check" size={18} strokeWidth={2.4} className="chosen" />}
                {t(labelKey)}
              </>
            ),
          }))}
        />
      </Field>
      <div className="list">
        <Field across group label={t('settings.font.label')} help={t('settings.font.hint')}>
          <Choice
            value={font}
            onChange={(next) => changeAppearance({ font: next })}
            options={FONT_OPTIONS.map(({ value, labelKey }) => ({
              value,
              label: t(labelKey),
              className: value === 'system' ? 'system-font' : undefined,
            }))}
          />
        </Field>
        <Field across label={t('settings.roundedCorners.label')} help={t('settings.roundedCorners.hint')}>
          <Switch checked={rounded} onChange={(next) => changeAppearance({ rounded: next })} />
        </Field>
        <StoredSwitch
          label={t('settingsPanes.acceleration')}
          help={t('settingsPanes.accelerationHint')}
          failure={t('settingsPanes.notSaved')}
          read={async () => (await window.ostrelAPI.getGpuStatus()).preference === 'auto'}
          write={(on) => window.ostrelAPI.setGpuPreference(on ? 'auto' : 'off').then(() => on)}
        />
      </div>
      <h4>{t('settingsPanes.conversations')}</h4>
      <div className="list">
        <Field
          across
          group
          label={t('settings.reasoning.display')}
          help={
            <>
              {t('settings.reasoning.displayHint')}
              <br />
              {t('settings.reasoning.displayScope')}
            </>
          }
        >
          <Choice
            value={reasoning}
            onChange={setReasoningDisplay}
            options={REASONING_DISPLAY_MODES.map((value) => ({ value, label: t(`settings.reasoning.${value}`) }))}
          />
        </Field>
      </div>
    </>
  );
}

/** A small window in the theme's own colours; "system" shows both of its halves. */
function ThemePreview({ theme }: { theme: ThemeChoice }) {
  // Each id becomes one element with its own `data-theme`, independent of the theme in use. So
  // `system` gives two, light and then dark, and `dark` gives just one.
  const shown = theme === 'system' ? ['light', 'dark'] : [theme];
  return (
    <span className="shot">
      {shown.map((id) => (
        <i key={id} data-theme={id} />
      ))}
    </span>
  );
}
