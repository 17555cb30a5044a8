/*
 * Turns the stored results of a connect call into rows, one for each app that was asked for, and
 * lets the person connect or skip each app in place. The results only say which apps were asked
 * for. What a row shows comes from the app list and the waiting sign-ins in the transcript
 * services, so a card from long ago follows the present status. A row's own state is just whether
 * the person has opened its form.
 */
import { useState } from 'react'
import { connectAppResults } from '@tesselwick/workspace/lib/agent-tools/tools/connect-app.ts'
import { quotedReason } from '../../../../kit/tools/quoted-reason.ts'
import { AppChipIcon } from '../../../../common/links/app-link-icon.tsx'
import { useTranscriptServices, type ToolCardProps } from '../../../../common/chats/contexts.ts'
import { Button } from '../../../../kit/ui/button.tsx'
import { StepSentence } from '../step-sentence.tsx'
import { ToolCard } from '../tool-card/tool-card.tsx'
import { DID_NOT_WORK } from '../failure-sentence.ts'
import { toolInputOf } from './call-fields.ts'
import { CONNECT_NEEDS, connectLine, connectStatus, type ConnectRow, type ConnectStatus } from './connect-app-status.ts'

const LIST = new Intl.ListFormat('en-US', { type: 'conjunction' })

/** The apps that the agent asks the person to connect, each with its status on this computer. */
export function ConnectAppCard({ chatId, part }: ToolCardProps) {
  const results = part.state === 'output-available' ? connectAppResults(part.output) : []
  const rows = results.flatMap((result) => (result.state === 'asked' ? [result] : []))
  const reason = quotedReason(toolInputOf('connect_app', part).reason)
  // With no app to ask about, the card shrinks to a sentence or to nothing. Connected apps win
  // over failures: if one app was connected and another failed, only the connected one is
  // mentioned.
  if (!rows.length) {
    const connected = results.flatMap((result) => (result.state === 'connected' ? [result.name] : []))
    const were = connected.length === 1 ? 'was' : 'were'
    if (connected.length) return <StepSentence>{`${LIST.format(connected)} ${were} connected already.`}</StepSentence>
    // `every` is true for an empty list, so the length check keeps a call that has no results yet
    // from being shown as failed.
    const hasFailed = results.length > 0 && results.every(({ state }) => state === 'failure')
    return hasFailed ? <StepSentence>{DID_NOT_WORK}</StepSentence> : null
  }
  return (
    <ToolCard>
      {reason && <p className="px-3.5 pt-2.5 text-sm text-pretty wrap-anywhere text-soft-foreground">{reason}</p>}
      <ul className="divide-y divide-border">
        {rows.map((row) => (
          <AppRow chatId={chatId} isAlone={rows.length === 1} key={row.slug} row={row} />
        ))}
      </ul>
    </ToolCard>
  )
}

function AppRow({ chatId, isAlone, row }: { chatId?: string; isAlone: boolean; row: ConnectRow }) {
  const { apps, ConnectApp, signInsWaiting: waiting, skipApp } = useTranscriptServices()
  const status = connectStatus(row, { apps, waiting })
  const line = connectLine(row, { apps, waiting })
  // After an answer or a failure, the form stays closed until the person opens it again.
  const [isWanted, setIsWanted] = useState<boolean>()
  // connectStatus reports 'open' while the app list is still undefined, so without the check on
  // `apps` a Connect button would appear before the real status is known.
  const canConnect = CONNECTABLE.has(status) && row.kind !== 'none' && apps !== undefined && ConnectApp !== undefined
  // A waiting sign-in holds the form open whatever the person chose. Otherwise their choice
  // counts, and without one the form opens by itself only for a lone app that wasn't declined. Two
  // open apps therefore start as two closed rows, while a single one starts with its form showing.
  const isOpen = canConnect && (status === 'waiting' || (isWanted ?? (isAlone && status !== 'declined')))
  // Focus moves into the form only if the person opened it with the button. `enterForm` keeps the
  // same identity between renders, so React doesn't call it again at each one, which would pull
  // the focus back while the person is typing.
  return (
    <li className="px-3.5 py-2">
      <div className="flex min-h-8 items-center gap-2.5">
        <span className="grid size-5 shrink-0 place-items-center text-base text-muted-foreground">
          <AppChipIcon slug={row.slug} />
        </span>
        <span className="min-w-0 flex-1">
          <span className="flex items-baseline gap-2">
            <span className="min-w-0 flex-1 truncate text-sm font-medium">{row.name}</span>
            {isAlone && status !== 'connected' && <span className="shrink-0 text-xs text-muted-foreground">{CONNECT_NEEDS[row.kind]}</span>}
          </span>
          {/* The open form says why it failed. */}
          {line && !(isOpen && status === 'failed') && <span className="block text-xs text-muted-foreground">{line}</span>}
        </span>
        {status === 'open' && row.kind !== 'none' && skipApp && (
          <Button
            aria-label={`Skip ${row.name}`}
            onClick={() => {
              // Forgets an earlier press of Connect. A declined app can still be connected, so if
              // `isWanted` stayed true the form would remain open after the skip.
              setIsWanted(undefined)
              skipApp(row.slug)
            }}
            size="xs"
            type="button"
            variant="ghost"
          >
            Skip
          </Button>
        )}
        {canConnect && !isOpen && (
          <Button aria-label={`Connect ${row.name}`} onClick={() => setIsWanted(true)} size="xs" type="button">
            {status === 'failed' ? 'Try again' : 'Connect'}
          </Button>
        )}
      </div>
      {isOpen && (
        <div
          aria-label={`Connect ${row.name}`}
          className="grid gap-2.5 rounded-sm py-2 pl-7.5"
          ref={isWanted ? enterForm : undefined}
          role="group"
          tabIndex={-1}
        >
          <ConnectApp chatId={chatId} slug={row.slug} />
        </div>
      )}
    </li>
  )
}

/**
 * The previously focused button is gone. Its key may bounce, and must not press a button here, such as one that runs an app's server, before
 * the person has read what it does.
 */
const enterForm = (form: HTMLElement | null) => (form?.querySelector('input') ?? form)?.focus()

/**
 * The two statuses left out are 'connected', which needs no form, and 'removed', whose app is no
 * longer in the list.
 */
const CONNECTABLE: ReadonlySet<ConnectStatus> = new Set(['declined', 'failed', 'open', 'refused', 'stale', 'waiting'])
