import { TabbedPage } from '../../tabbed-page.tsx'
import { FailuresTab } from './failures-tab.tsx'
import { PermissionsTab } from './permissions-tab.tsx'

const TABS = { failures: FailuresTab, permissions: PermissionsTab }

/** The cards of a chat that the person has to deal with. */
export const ChatCardsScreen = () => <TabbedPage pageId="chat-cards" tabs={TABS} />
