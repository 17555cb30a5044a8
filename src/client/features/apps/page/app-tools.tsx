/*
 * Loads an app's tools, divides them into those that read and those that change something, and
 * shows that list beside one selected tool. A reading tool without required parameters gets a pane
 * for its answers; the others get a description and a button that drafts a question in a chat. In
 * a narrow container the list and the tool take turns, and `picked` decides which of them is
 * visible. Selecting and going back both move the keyboard focus, so that it doesn't stay in the
 * part that was just hidden.
 */
import { appMentionToken } from '@tesselwick/shared/prompt-text/app-mentions.ts'
import { useQuery } from '@tanstack/react-query'
import { ArrowLeft } from 'lucide-react'
import { useMemo, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import type { ListedApp } from '../../../../shared/apps/listed-app.ts'
import { cn } from '../../../kit/tools/cn.ts'
import { reasonOf } from '../../../common/base/rpc/reason-of.ts'
import { rpcClient } from '../../../common/base/rpc/client.ts'
import { Button } from '../../../kit/ui/button.tsx'
import { Delayed } from '../../../kit/ui/delayed.tsx'
import type { OnReading } from '../answers/reading.ts'
import { useAskInDraft } from '../menus/use-connect-from-directory.ts'
import { AnswerPane } from './answer-pane.tsx'
import { capabilitiesOf, type Capability } from './capabilities.ts'
import { Section, SkeletonGroup, SkeletonRows } from './placeholders.tsx'
import { ToolSheet } from './tool-sheet.tsx'

/** A server's tools change only with its version, so they don't have to be loaded every time. */
const TOOLS_FRESH_MS = 5 * 60_000
/** The list and the selected tool are side by side if there is room. Otherwise the tool replaces the list. */
const COLUMNS =
  'grid min-w-0 grid-cols-[minmax(0,1fr)] gap-6 @2xl:grid-cols-[14rem_minmax(0,1fr)] @4xl:gap-8 @3xl:grid-cols-[17.5rem_minmax(0,1fr)]'

/** Shows what agents can look up and change in an app, and the answers of its reading tools. */
export function AppTools({ app: { name, slug }, onReading }: { app: ListedApp; onReading: OnReading }) {
  // Without automatic retries a failure shows at once, and the person repeats the request with the
  // button. An answer younger than five minutes is reused when the page is opened again.
  const {
    data: tools,
    error,
    refetch,
  } = useQuery({
    ...rpcClient.apps.inspector.tools.queryOptions({ input: { slug } }),
    retry: false,
    staleTime: TOOLS_FRESH_MS,
  })
  const ask = useAskInDraft()
  const { does, finds } = useMemo(() => capabilitiesOf(tools ?? []), [tools])
  // Stays undefined until the person chooses. A narrow layout then shows the list, while a wide
  // one already fills the second column with the fallback tool chosen below.
  const [picked, setPicked] = useState<string>()
  const list = useRef<HTMLDivElement>(null)
  const wayBack = useRef<HTMLButtonElement>(null)

  /** If the tool replaces the list, move the focus along. */
  function pick(tool: string) {
    // Has to be read before the update, because an element that becomes hidden can't keep the
    // focus.
    const hadKeyboard = list.current?.contains(document.activeElement)
    // Applies the new classes to the DOM at once. Without this the back button would still be
    // hidden on the next line and couldn't take the focus. In a wide layout it stays hidden, so
    // the call does nothing and the focus remains in the list.
    flushSync(() => setPicked(tool))
    if (hadKeyboard) wayBack.current?.focus()
  }
  function showAll() {
    // The button's parent is the whole tool pane, so focus anywhere in the pane counts.
    const hadKeyboard = wayBack.current?.parentElement?.contains(document.activeElement)
    flushSync(() => setPicked(undefined))
    const rows = Array.from(list.current?.querySelectorAll('button') ?? [])
    // `picked` is still the value from this render, although the state has just been cleared, so
    // it finds the row that the person came from by its button's `value`.
    if (hadKeyboard) rows.find(({ value }) => value === picked)?.focus()
  }

  // A failed refresh doesn't replace tools that were loaded earlier; the error shows only if there
  // is nothing else to show.
  if (error && !tools) {
    return (
      <div className="grid justify-items-start gap-2 text-sm" role="alert">
        <p className="font-medium">Couldn’t ask {name} what it can do</p>
        <p className="wrap-anywhere text-muted-foreground">{reasonOf(error)}</p>
        <Button className="mt-1" onClick={() => void refetch()} size="sm" type="button">
          Try again
        </Button>
      </div>
    )
  }
  if (!tools) {
    return (
      <Delayed>
        <Section className={COLUMNS}>
          <SkeletonGroup />
          <div className="hidden @2xl:block">
            <SkeletonRows count={6} />
          </div>
        </Section>
      </Delayed>
    )
  }
  // Prefers a tool that can show an answer right away, then any reading tool, then one that makes
  // changes. With no reading tools and `send_mail` as the first other one, `send_mail` is shown.
  const first = finds.find(({ runsAsIs }) => runsAsIs) ?? finds.at(0) ?? does.at(0)
  // A picked tool that a refresh removed falls back to the first choice. Since each tool is in one
  // of the two groups, nothing is found only when the list is empty.
  const shown = tools.find((tool) => tool.name === picked) ?? tools.find((tool) => tool.name === first?.name)
  if (!shown) return <p className="text-sm text-muted-foreground">{name} has nothing for agents to use yet.</p>
  // Only reading tools are searched, so one that makes changes can't reach the pane that runs
  // tools.
  const runsAsIs = finds.some((one) => one.name === shown.name && one.runsAsIs)
  const groups = { onPick: pick, shown: shown.name }
  return (
    <div className={COLUMNS}>
      <div className={cn('-mx-2.5 grid min-w-0 content-start gap-4.5', picked && 'hidden @2xl:grid')} ref={list}>
        <CapabilityGroup {...groups} capabilities={finds} title="Looks up" />
        <CapabilityGroup {...groups} capabilities={does} title="Makes changes, when you ask in a chat" />
      </div>
      <div
        className={cn('min-w-0', !picked && 'hidden @2xl:block')}
        onKeyDown={(event) => {
          // Leaves Escape alone if something inside the pane has used it already, or if the back
          // button is hidden because both columns are visible. Otherwise the key is consumed here,
          // so that handlers further out don't act on it too.
          if (event.key !== 'Escape' || event.defaultPrevented || !wayBack.current?.checkVisibility()) return
          event.stopPropagation()
          showAll()
        }}
      >
        <Button className="-ml-2 mb-1 @2xl:hidden" onClick={showAll} ref={wayBack} size="xs" type="button" variant="ghost">
          <ArrowLeft size={14} />
          All that {name} does
        </Button>
        {runsAsIs ? (
          <AnswerPane key={shown.name} onReading={onReading} reads={tools.filter(({ isRead }) => isRead)} slug={slug} tool={shown} />
        ) : (
          <ToolSheet appName={name} onAsk={() => ask(`${appMentionToken(name, slug)} `)} tool={shown} />
        )}
      </div>
    </div>
  )
}

type CapabilityGroupProps = { capabilities: readonly Capability[]; onPick: (tool: string) => void; shown: string; title: string }

/**
 * An empty group renders nothing, heading included. Each button carries the tool's name as its
 * `value`, which `showAll` needs to return the focus to the right row.
 */
const CapabilityGroup = ({ capabilities, onPick, shown, title }: CapabilityGroupProps) =>
  capabilities.length > 0 && (
    <section className="min-w-0">
      <h2 className="px-2.5 pb-1 text-xs font-medium text-muted-foreground">{title}</h2>
      <ul aria-label={title}>
        {capabilities.map(({ detail, label, name }) => (
          <li key={name}>
            <button
              aria-current={name === shown || undefined}
              className={cn(
                'block w-full min-w-0 rounded-md px-2.5 py-1.75 text-left select-none hover:bg-accent',
                name === shown && '@2xl:bg-accent',
              )}
              onClick={() => onPick(name)}
              type="button"
              value={name}
            >
              <span className="block truncate text-sm font-medium">{label}</span>
              {detail && (
                <span className="block truncate text-xs text-muted-foreground" title={detail}>
                  {detail}
                </span>
              )}
            </button>
          </li>
        ))}
      </ul>
    </section>
  )
