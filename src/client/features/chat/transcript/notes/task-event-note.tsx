import { CircleCheck, CircleStop, Hand } from 'lucide-react'
import type { DataParts } from '@tesselwick/workspace/lib/session-message/data-parts/catalogue.ts'
import type { DataPart } from '@tesselwick/workspace/lib/session-message/part.ts'
import { ChatIdSchema } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { useLiveChat } from '../../../../common/files/use-host-paths.ts'
import { late } from '../../../../kit/ui/late.tsx'

const GoOnWithTask = late(async () => (await import('../../tasks/go-on-with-task.tsx')).GoOnWithTask)

type TaskEvent = DataParts['taskEvent']['events'][number]

const isWaiting = ({ needs, status, stoppedBy }: TaskEvent) => !stoppedBy && status === 'done' && Boolean(needs?.length)

function prefixOf(event: TaskEvent): string {
  if (event.stoppedBy === 'app') return 'Interrupted when the app closed: '
  if (event.stoppedBy === 'person') return 'You stopped: '
  if (event.status === 'error') return 'Stopped: '
  if (event.status === 'overdue') return 'Still working: '
  return isWaiting(event) ? 'Waiting on you: ' : 'Finished: '
}

export function taskEventLine(event: TaskEvent): string {
  const count = event.running?.length
  const left = count ? ` · ${event.stoppedBy === 'app' ? 'ended' : 'left'} ${count} running` : ''
  return prefixOf(event) + event.title + left
}

/** Lists the tasks that were stopped, and what happened to the others at that moment. */
export function TaskEventNote({ part: { data } }: { part: DataPart<'taskEvent'> }) {
  const chat = ChatIdSchema.safeParse(useLiveChat()).data
  return (
    <ul className="text-sm text-muted-foreground" data-slot="task-events">
      {data.events.map((event) => {
        const Icon = event.stoppedBy ? CircleStop : isWaiting(event) ? Hand : CircleCheck
        return (
          <li className="flex min-h-7 items-center gap-2" key={event.sessionId}>
            <span aria-hidden className="grid size-5 shrink-0 place-items-center">
              <Icon absoluteStrokeWidth size={14} strokeWidth={1.5} />
            </span>
            <span className="truncate">{taskEventLine(event)}</span>
            {chat && event.stoppedBy === 'app' && <GoOnWithTask chat={chat} sessionId={event.sessionId} />}
          </li>
        )
      })}
    </ul>
  )
}
