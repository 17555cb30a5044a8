/*
 * Shows the app's error cards, each with a different kind of failure. The ids and labels come from
 * the list of notice states, and the cards and notes from the table here, joined by id. The cards
 * get made-up errors, so nothing has to fail for them to appear.
 */
import type { ReactNode } from 'react'
import { AppErrorCard } from '../../../common/errors/app-error.tsx'
import { ErrorCard, NotFoundRouteComponent } from '../../../common/errors/route-error.tsx'
import { DebugState } from '../debug-state.tsx'
import { Lead } from '../lead.tsx'
import { noticesStatesOn, type ERROR_CARDS } from './notices-states.ts'

type ErrorCardEntry = { card: ReactNode; note?: string }

const unread = new Error('The list could not be read', { cause: 'The disk did not answer' })
/**
 * Error has no `code` of its own, so it is added here in the way that Node's file errors carry it.
 */
const refused = Object.assign(new Error("EACCES: permission denied, open '/home/maren/Documents/Choir'"), { code: 'EACCES' })

/**
 * Keyed by the ids of ERROR_CARDS, so an id added there without a card here fails the type check.
 */
const ENTRIES: Readonly<Record<keyof typeof ERROR_CARDS, ErrorCardEntry>> = {
  'screen-failed': { card: <ErrorCard error={unread} sample />, note: 'With what caused it.' },
  'failed-with-code': { card: <ErrorCard error={refused} sample />, note: 'With the code that it gave.' },
  'several-errors': { card: <ErrorCard error={[unread, refused, 'and a few words']} sample /> },
  'text-thrown': { card: <ErrorCard error="The page is gone" sample />, note: 'Without a stack trace there is nothing to unfold.' },
  'page-not-found': { card: <NotFoundRouteComponent /> },
  'window-failed': {
    card: <AppErrorCard error={unread} sample />,
    note: 'Takes the place of the whole window. Its button reloads this one.',
  },
}

export const ErrorCards = () => (
  <>
    <Lead>A screen shows this card in its place when it fails to load. Every error carries its stack trace under a toggle.</Lead>
    {noticesStatesOn('error-card').map(({ id, label }) => {
      // The list types its ids as plain strings. The cast holds as long as this tab's states all
      // come from ERROR_CARDS.
      const { card, note } = ENTRIES[id as keyof typeof ENTRIES]
      return (
        <DebugState className="grid justify-items-start gap-1" id={id} key={id}>
          <h2 className="font-semibold">{label}</h2>
          {note && <p className="text-muted-foreground">{note}</p>}
          <div className="mt-1 w-full max-w-[42rem]">{card}</div>
        </DebugState>
      )
    })}
  </>
)
