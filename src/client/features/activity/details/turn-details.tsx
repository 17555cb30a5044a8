/*
 * Shows the details of a turn, which groups one or more requests to models. Below the head,
 * `TurnDetails` draws either the record of one request or the list of them, followed by the sums
 * from `Together`. The caller holds the choice: `onRequest` reports an id, or undefined for the
 * list, and the answer comes back as `request`. For a turn that worked on a task, `TaskOfTurn`
 * adds the task's title and a link.
 */
import { longDuration } from '@tesselwick/shared/duration-words.ts'
import { ArrowLeft } from 'lucide-react'
import { useMemo } from 'react'
import { taskHref } from '../../../../shared/screen-routes.ts'
import { formatNumber } from '../../../kit/tools/format-number.ts'
import { useChildTask } from '../../../common/chats/tasks-query.ts'
import { taskCardFacts } from '../../chat/transcript/task-facts.ts'
import { TaskMark } from '../../chat/transcript/turn/task-mark.tsx'
import { Button } from '../../../kit/ui/button.tsx'
import { RequestRows } from '../requests/request-rows.tsx'
import { placeOfEntry } from '../row-places.ts'
import { modelOf, type Turn, type TurnEntry } from '../timeline/timeline.ts'
import { whenOf } from '../timeline/times.ts'
import { leadOf, turnParts, type ModelName } from '../timeline/turn-row.ts'
import { Detail, DetailGroup } from './detail-rows.tsx'
import { OwnInfo, Section } from './facts.tsx'
import { OpenButton } from './open-button.tsx'
import { RequestRecord } from './request-record.tsx'

type TurnDetailsProps = {
  entry: TurnEntry
  modelName: ModelName
  /** Shows one request's record, or the list of requests when called without an id. */
  onRequest: (id: string | undefined) => void
  /** The request whose record is shown. */
  request: string | undefined
}

/** A turn's requests to models, or the record of one of them. */
export function TurnDetails({ entry, modelName, onRequest, request }: TurnDetailsProps) {
  const { turn } = entry
  const lead = leadOf(turn)
  // An id that isn't in this turn, such as one left over from another entry, finds nothing and
  // leads to the list. A turn with a single request goes straight to its record, and then has no
  // button back to a list.
  const chosen = turn.requests.find(({ id }) => id === request) ?? (turn.requests.length === 1 ? turn.requests[0] : undefined)
  // The time in the head is the earliest start, whatever the order of the requests. It needs at
  // least one request, since `Math.min` of nothing is Infinity. The button says 'Open' only if the
  // lead request has null as its chat; without a lead it says 'Open chat'.
  return (
    <>
      <OwnInfo
        end={<OpenButton label={lead?.chatId === null ? 'Open' : 'Open chat'} target={placeOfEntry(entry)} />}
        entry={entry}
        sub={whenOf(Math.min(...turn.requests.map(({ startedAt }) => startedAt)))}
        title={turnParts(turn, modelName).title}
      />
      {lead?.purpose === 'task' && lead.chatId && lead.sessionId && <TaskOfTurn chat={lead.chatId} sessionId={lead.sessionId} />}
      {chosen ? (
        <>
          {turn.requests.length > 1 && (
            <Button className="mx-1 mt-2 self-start" onClick={() => onRequest(undefined)} size="xs" type="button" variant="ghost">
              <ArrowLeft size={14} />
              All {turn.requests.length} requests
            </Button>
          )}
          <div>
            <RequestRecord row={chosen} />
          </div>
        </>
      ) : (
        <>
          <Section className="border-t-0" title="Requests">
            <RequestRows onOpen={onRequest} turn={turn} />
          </Section>
          <Together modelName={modelName} turn={turn} />
        </>
      )}
    </>
  )
}

/** Names the task that did this turn and links to its page, which shows what it did. */
function TaskOfTurn({ chat, sessionId }: { chat: string; sessionId: string }) {
  const task = useChildTask(chat, sessionId)
  // Draws nothing as long as the hook gives no task.
  return (
    task && (
      <div className="flex items-center gap-2 px-3 pt-2.5">
        <TaskMark facts={taskCardFacts(task)} />
        <span className="min-w-0 flex-1 truncate" dir="auto">
          {task.title}
        </span>
        <OpenButton label="Open task" target={{ kind: 'screen', href: taskHref(task.id, task.chatId) }} />
      </div>
    )
  )
}

/**
 * Shared by all calls, since creating an Intl formatter costs far more than using it.
 */
const LIST = new Intl.ListFormat('en-US', { type: 'conjunction' })
/**
 * Drops missing, empty and repeated names and keeps the order of first appearance: A, null, B, A
 * becomes 'A and B'. With no names left the text is empty, which hides its row in `Together`.
 */
const listed = (names: readonly (string | null)[]) =>
  LIST.format(new Set(names.filter((name) => name !== null && name !== '')) as Set<string>)

/** Sums up the turn's requests. */
function Together({ modelName, turn: { requests } }: { modelName: ModelName; turn: Turn }) {
  const { models, ms, providers, tokens } = useMemo(() => {
    // Requests can overlap, so their durations aren't added up; the latest end counts. One that
    // starts at 1000 and takes 5000 ms and one that starts at 2000 and takes 1000 ms end at 6000
    // and 3000, so the turn took 5000 ms. A request without a duration counts as ending when it
    // started.
    const ended = Math.max(...requests.map(({ durationMs, startedAt }) => startedAt + (durationMs ?? 0)))
    return {
      models: listed(requests.map((row) => modelName(modelOf(row)))),
      ms: ended - Math.min(...requests.map(({ startedAt }) => startedAt)),
      providers: listed(requests.map(({ connectionName, connectionType }) => connectionName || connectionType)),
      tokens: requests.reduce((sum, { totalTokens }) => sum + (totalTokens ?? 0), 0),
    }
  }, [modelName, requests])
  // A missing total adds 0 to `tokens`, so the sum covers the known totals, and the row is hidden
  // when it is 0.
  return (
    <DetailGroup title="Together">
      {models && <Detail label={'Model'}>{models}</Detail>}
      {providers && <Detail label="Provider">{providers}</Detail>}
      {tokens > 0 && <Detail label="Tokens">{formatNumber(tokens)}</Detail>}
      <Detail label="Took">{longDuration(ms)}</Detail>
    </DetailGroup>
  )
}
