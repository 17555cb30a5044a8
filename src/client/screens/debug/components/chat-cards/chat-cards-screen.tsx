import { TabbedPage } from '../../tabbed-page.tsx'
import { FailuresTab } from './failures-tab.tsx'
import { PermissionsTab } from './permissions-tab.tsx'

const TABS = { failures: FailuresTab, permissions: PermissionsTab }

/** The cards in a chat that need an answer from the person. */
export const ChatCardsScreen = () => <TabbedPage pageId="chat-cards" tabs={TABS} />
