import { stripDictatedMarks } from '@tesselwick/shared/prompt-text/dictated.ts'
import { renderSkillMentionsAsText } from '@tesselwick/shared/prompt-text/skill-mentions.ts'
import type { ActivityRow, Turn, TurnStep } from '@tesselwick/workspace/lib/transcript/turns/turn.ts'
import { nameOf } from '@tesselwick/workspace/lib/transcript/written-file.ts'
import { clipLine } from '../chat-markdown/markdown-text.ts'

// Builds the prompt from which the model sums up a turn. It stays short, whatever the turn did.

/** The most explanations in the prompt. If one activity has more than the second number, only its first two and its last are included. */
export const EXPLANATIONS_PER_TURN = 30
const EXPLANATIONS_PER_ACTIVITY = 4
const EXPLANATION_READ = 160
const TOOLS_NAMED_PER_APP = 5
const FACTS_NAMED = 8
/** How much of the person's message and of the reply is included. */
const WORDS_READ = 600

/** Whether a finished turn has folded work that isn't summed up yet. */
export function needsSummary({ foldedRowIds, inherited, replies, rows }: Turn): boolean {
  if (inherited || !rows.some(({ id, kind }) => kind === 'activity' && foldedRowIds.has(id))) return false
  const told = replies.findLastIndex(({ parts }) => parts.some(({ type }) => type === 'data-workSummary'))
  return told < 0 || replies.slice(told + 1).some(({ parts }) => parts.some(({ type }) => type === 'step'))
}

/** Returns what the steps said that they were doing, by activity. */
export function stepLines(activities: readonly Pick<ActivityRow, 'steps' | 'title'>[]): string[] {
  const lines = ['Steps, in order:']
  let left = EXPLANATIONS_PER_TURN
  for (const { steps, title } of activities) {
    if (title) lines.push(`- ${clipLine(title, EXPLANATION_READ)}`)
    const told = explanationsOf(steps).slice(0, left)
    left -= told.length
    lines.push(...told.map((explanation) => `${title ? '  ' : ''}- ${clipLine(explanation, EXPLANATION_READ)}`))
  }
  return lines
}

function explanationsOf(steps: readonly TurnStep[]): string[] {
  const all = [...new Set(steps.flatMap(({ explanation }) => explanation?.trim() || []))]
  return all.length > EXPLANATIONS_PER_ACTIVITY ? [...all.slice(0, 2), ...all.slice(-1)] : all
}

/** Returns what the turn did according to the records. */
function factLines(turn: Pick<Turn, 'rows' | 'sites'>, taskTitles: readonly string[]): string[] {
  const steps = activitiesOf(turn).flatMap((row) => row.steps.filter(({ tool }) => tool !== 'reasoning'))
  const failed = steps.filter(({ exitedBadly, status }) => status === 'failed' || exitedBadly).length
  const line = (label: string, items: readonly string[], separator = ', ') =>
    items.length ? [`${label}: ${items.slice(0, FACTS_NAMED).join(separator)}`] : []
  return [
    ...line('Tools', toolsUsed(steps)),
    ...line('Apps called', appsCalled(steps), '; '),
    ...line('Sites worked in', turn.sites),
    ...line('Files written or edited', filesWritten(steps)),
    ...line('Tasks started', taskTitles),
    ...(failed ? [`Calls that failed: ${failed}`] : []),
  ]
}

const activitiesOf = ({ rows }: Pick<Turn, 'rows'>) => rows.filter((row): row is ActivityRow => row.kind === 'activity')

function toolsUsed(steps: readonly TurnStep[]): string[] {
  const uses = Map.groupBy(steps, ({ tool }) => tool.replace(/^tool-/, ''))
  return [...uses].toSorted(([, one], [, other]) => other.length - one.length).map(([tool, same]) => `${tool} ${same.length}`)
}

function appsCalled(steps: readonly TurnStep[]): string[] {
  const calls = Map.groupBy(
    steps.flatMap(({ facts }) => facts?.apps ?? []),
    ({ app }) => app,
  )
  return Array.from(calls, ([app, same]) => {
    const tools = same.slice(0, TOOLS_NAMED_PER_APP).map((call) => `${call.tool} ${call.calls}`)
    return `${app} (${tools.join(', ')})`
  })
}

/** Returns the files that the turn wrote and that still exist. */
function filesWritten(steps: readonly TurnStep[]): string[] {
  const paths = new Set<string>()
  for (const { facts, shows, status } of steps) {
    if (shows?.kind === 'file' && status !== 'failed') paths.add(shows.path)
    for (const { change, path } of facts?.files ?? []) {
      if (change === 'deleted') paths.delete(path)
      else if (change !== 'read') paths.add(path)
    }
  }
  return [...paths].map(nameOf)
}

/** Returns the whole prompt. */
export function summaryInput(turn: Turn, taskTitles: readonly string[] = []): string {
  const asked = turn.opener?.text?.text.trim() || turn.opener?.fromChat?.text
  const reply = turn.rows.findLast((row) => row.kind === 'text')?.part.text
  return [
    asked && `The person's message: ${clipLine(renderSkillMentionsAsText(stripDictatedMarks(asked)), WORDS_READ)}`,
    [...stepLines(activitiesOf(turn)), '', ...factLines(turn, taskTitles)].join('\n'),
    reply && `Start of the final reply: ${clipLine(reply, WORDS_READ)}`,
  ]
    .filter(Boolean)
    .join('\n\n')
}
