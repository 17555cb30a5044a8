/*
 * Describes the chat's browser tabs in one note, followed by any that the app closed.
 * `browserStatusModelNote` joins the lines from `tabLine`, which adds place and cost where they
 * are known. Explanations of sleeping and unloading appear once for the whole list, and only if
 * some tab calls for them. The optional pieces bring their own leading space or comma, so they can
 * be appended without separators.
 */
import type { DataParts } from '@tesselwick/workspace/lib/session-message/data-parts/catalogue.ts'
import { line, systemNote } from '../../../base/turns/system-note.ts'

// Describes the chat's browser tabs: their pages, their costs, and which of them the app closed.

type Tab = DataParts['browserStatus']['tabs'][number]
type Closed = NonNullable<DataParts['browserStatus']['closed']>

/**
 * Closed tabs are told of on both paths, as the app may have closed the last one that was open.
 */
export function browserStatusModelNote({ closed = [], tabs }: DataParts['browserStatus']): string {
  if (!tabs.length) return systemNote`This chat has no tabs open now.${closedNote(closed)}`
  const asleep = tabs.some((tab) => tab.asleep)
    ? ' A tab asleep draws nothing and runs its timers slowly until a command reaches it, which wakes it with its page as it was.'
    : ''
  // Compares with undefined so that 0 minutes left still brings the explanation.
  const unloads = tabs.some((tab) => tab.unloaded || tab.unloadsInMin !== undefined)
    ? ' A page unloaded out of sight comes back from its address the next time the tab is used, without what was typed or scrolled in it.'
    : ''
  return systemNote`This chat's tabs, which the chat and each of its tasks all see and drive: ${tabs.map(tabLine).join('; ')}. \`agent-browser tab <id>\` switches to one.${asleep}${unloads}${closedNote(closed)}`
}

export function tabLine(tab: Tab): string {
  const { id, openedBy, title, unloaded, unloadsInMin, url } = tab
  const named = `${line(id)} at ${line(url)}${title ? ` ("${line(title)}")` : ''}${openedBy ? ', opened by an agent' : ''}`
  // An unloaded page ends the line here: its place, its cost and a countdown to unloading are left
  // out.
  if (unloaded) return `${named}, its page unloaded`
  return `${named}${placeOf(tab)}${costOf(tab)}${unloadsInMin === undefined ? '' : `, its page unloads in about ${unloadsInMin} min unless used`}`
}

function placeOf({ asleep, onScreen }: Tab): string {
  // Undefined means that the place is unknown, which differs from false, a tab out of sight.
  if (onScreen === undefined) return ''
  return onScreen ? ", on the user's screen" : `, out of the user's sight${asleep ? ' and asleep' : ''}`
}

function costOf({ cpuPercent, memoryMb, sharedWith }: Tab): string {
  // Memory decides whether any cost is told. With 300 MB and no CPU figure the text is ", using
  // 300 MB"; a CPU figure of 0 is still shown.
  if (memoryMb === undefined) return ''
  const shared = sharedWith?.length ? ` (one process with ${sharedWith.map(line).join(', ')})` : ''
  return `, using ${memoryMb} MB${cpuPercent === undefined ? '' : ` and ${cpuPercent}% CPU`}${shared}`
}

/** Always follows another sentence. */
function closedNote(closed: Closed): string {
  // Returns undefined for a reason that no closed tab has, which removes its sentence from the
  // list below. Otherwise it supplies "a tab" or "tabs" to fit the number.
  const namedFor = (wanted: Closed[number]['reason']) => {
    const tabs = closed.filter(({ reason }) => reason === wanted)
    const named = tabs.map(({ id, title, url }) => `${line(id)}${url ? ` at ${line(url)}` : ''}${title ? ` ("${line(title)}")` : ''}`)
    return named.length ? { count: named.length === 1 ? 'a tab' : 'tabs', named: named.join('; ') } : undefined
  }
  const cap = namedFor('tabCap')
  const turnEnd = namedFor('turnEnd')
  return [
    cap &&
      ` The app closed ${cap.count} this chat's agents opened, ${cap.named}: the chat had more than 20 tabs its agents opened out of the user's sight, and the one hidden longest that the user never used closes first.`,
    turnEnd &&
      ` The app closed ${turnEnd.count} this chat's agents opened that nobody was working in and the user never used, ${turnEnd.named}, as your last turn ended. Open the address again if the work needs it.`,
    closed.length > 0 && ' Tabs the user used stay until someone closes them, so close the tabs you opened once you are done with them.',
  ]
    .filter(Boolean)
    .join('')
}
