/*
 * Puts the notices on one page with four tabs. Each tab draws the states that notices-states.ts
 * lists for it, and the alerts, which are few, are drawn right here.
 */
import { TabbedPage } from '../tabbed-page.tsx'
import { ErrorCards } from './error-cards.tsx'
import { ModelNotices } from './model-notices.tsx'
import { Toasts } from './toasts.tsx'
import { ContactErrorAlert } from '../../../features/settings/account/contact-error-alert.tsx'
import { DebugState } from '../debug-state.tsx'
import { Lead } from '../lead.tsx'
import { noticesStatesOn } from './notices-states.ts'

/** Messages that the app only shows when something has gone wrong. */
export const NoticesScreen = () => <TabbedPage pageId="notices" tabs={TABS} />

const Alerts = () => (
  <>
    <Lead>Alerts that only show up when something goes wrong with an account, which is hard to set up in a real session.</Lead>
    {noticesStatesOn('alerts').map(({ id, label }) => (
      <DebugState className="grid max-w-2xl gap-1" id={id} key={id}>
        <h2 className="font-semibold">{label}</h2>
        <p className="text-muted-foreground">Settings shows this under your account when it can't reach the server to load it.</p>
        <ContactErrorAlert className="mt-1" onRetry={() => {}} title="Connection error">
          Could not connect to the workspace server.
        </ContactErrorAlert>
      </DebugState>
    ))}
  </>
)

/**
 * The keys are the tab ids of notices-states.ts. The table stands below `Alerts` because a const
 * cannot be read before its line has run. NoticesScreen reads it only when drawn, so it may stand
 * above.
 */
const TABS = { 'model-notices': ModelNotices, 'error-card': ErrorCards, toasts: Toasts, alerts: Alerts }
