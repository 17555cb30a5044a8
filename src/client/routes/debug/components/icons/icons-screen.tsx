import { TabbedPage } from '../../tabbed-page.tsx'
import { AppIconsTab } from './app-icons-tab.tsx'
import { FileIconsTab } from './file-icons-tab.tsx'
import { ProviderIconsTab } from './providers-tab.tsx'

const TABS = { apps: AppIconsTab, files: FileIconsTab, providers: ProviderIconsTab }

/** Every icon that the app draws, side by side. */
export const IconsScreen = () => <TabbedPage pageId="icons" tabs={TABS} />
