import { SettingRow, SettingsRows, SettingsSection } from '../settings-section.tsx'
import { ZoomStepper } from '../zoom-stepper.tsx'
import { ThemeSwitch } from './theme-switch.tsx'

/** How the app looks and behaves on this computer. */
export const GeneralSection = () => (
  <SettingsSection title="Interface">
    <SettingsRows>
      <SettingRow anchor="theme" help="Choose your preferred color scheme." title="Theme">
        <ThemeSwitch />
      </SettingRow>
      <SettingRow anchor="zoom" help="Scale the interface. Independent of web view zoom." title="Zoom">
        <ZoomStepper />
      </SettingRow>
    </SettingsRows>
  </SettingsSection>
)
