import { TabbedPage } from '../tabbed-page.tsx'
import { Alerts } from './alerts.tsx'
import { ErrorCards } from './error-cards.tsx'
import { ModelNotices } from './model-notices.tsx'
import { Toasts } from './toasts.tsx'

const TABS = { 'model-notices': ModelNotices, 'error-card': ErrorCards, toasts: Toasts, alerts: Alerts }

/** What the app tells only when something has gone wrong. */
export const NoticesScreen = () => <TabbedPage pageId="notices" tabs={TABS} />
