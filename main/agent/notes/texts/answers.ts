/*
 * Turns stored answers, tab handovers and marked places into the text that the model reads about
 * them. Each builder works from its payload alone and wraps its sentences with `systemNote`;
 * values are mostly put through `line` or `carried` on the way in. `answerModelLines` is kept
 * apart from the wrapping, so its lines can be extended, as `questionAnswerModelNote` does with
 * the state of a sign-in card.
 */
import { isChoice, type ChooseQuestion } from '@tesselwick/workspace/lib/agent-tools/tools/choose.ts'
import type { DataParts } from '@tesselwick/workspace/lib/session-message/data-parts/catalogue.ts'
import type { QuestionAnswer } from '@tesselwick/workspace/lib/session-message/data-parts/shared.ts'
import { signInProgressLine } from './sign-ins.ts'
import { carried, line, systemNote } from '../../../base/turns/system-note.ts'

// Notes about what the person did on a card, in a tab or in their files. They typed nothing, so each note also says what to do next.

export function permissionAnswerModelNote(data: DataParts['permissionAnswer']): string {
  const { answer, kind, target, through } = data
  // Pages leave first, because their answers mean "Done" or "Skip" and would read wrongly as
  // access that was allowed.
  if (kind === 'page') return systemNote`${pageAnswer(data)}`
  const what = kind === 'folder' ? `the folder ${line(target)}` : line(target)
  // Has to come before the checks of `through`: a declined request can carry "macos" too, and
  // would otherwise be reported as access granted.
  if (answer === 'declined') {
    return systemNote`The person said not now to ${what}. Carry on without it, and say in a line what you skipped because of it.`
  }
  if (through === 'windows-protection') {
    return systemNote`The person let Tesselwick through Windows ransomware protection for ${what}. Run again what needed it.`
  }
  if (through === 'macos') return systemNote`macOS now lets Tesselwick into ${what}. Run again what needed it.`
  return systemNote`The person allowed ${what} ${answer === 'always' ? 'for every chat' : 'in this chat'}. Run again what needed it.`
}

function pageAnswer({ answer, page, target }: DataParts['permissionAnswer']): string {
  // Begins with a space so that it can be left out without a trace. An address u with the title T
  // gives ` It is now at u ("T").`
  const now = page ? ` It is now at ${place(page)}.` : ''
  return answer === 'declined'
    ? `The user skipped what you waited on them for in tab ${line(target)}.${now} Carry on without it, and say in a line what that left out.`
    : `The user pressed Done on tab ${line(target)}.${now} Look at the page before going on, since Done says only that they finished.`
}

/** Formats an address, followed by its title. */
const place = ({ title, url }: { title?: string; url: string }) => `${line(url)}${title ? ` ("${line(title)}")` : ''}`

export function questionAnswerModelNote({ answer, questions, signIns }: DataParts['questionAnswer']): string {
  // The stored questions are plain strings without choices, so no pick is marked here as the
  // person's own words.
  const lines = answerModelLines(
    questions.map((question) => ({ question })),
    answer,
  )
  if (signIns) {
    lines.push(
      `Your sign-in card still waits on the user: ${signInProgressLine(signIns)} The card shows them the count, so leave it out; you are woken when every app on it is answered.`,
    )
  }
  return systemNote`${lines.join('\n')}`
}

const TAKE_THE_LIKELIER = 'take the likelier reading and say which, or say what you cannot do without it.'

/** Returns the lines that tell what the person answered. If a question had choices, the lines tell a choice from the person's own words. */
export function answerModelLines(
  questions: readonly { question: string; choices?: ChooseQuestion['choices'] }[],
  { note, replies }: QuestionAnswer,
): string[] {
  // Replies belong to questions by index. A missing reply, or one without `picked`, leaves `said`
  // undefined, and that alone means skipped; an empty `picked` gives an empty string and counts as
  // answered.
  const told = questions.map(({ choices, question }, index) => {
    const reply = replies[index]
    const picked = reply && 'picked' in reply ? reply.picked : undefined
    return { question: line(question), said: picked?.map((pick) => pickedWords(pick, choices)).join(', ') }
  })
  const lines: string[] = []
  if (told.length > 1) {
    lines.push('The user answered the questions on your card:')
    lines.push(...told.map(({ question, said }) => `- "${question}": ${said === undefined ? 'skipped' : line(said)}`))
    // Said once below the list, however many were skipped, and left out if each question has an
    // answer.
    if (told.some(({ said }) => said === undefined))
      lines.push(`For each one they skipped, decide without its answer: ${TAKE_THE_LIKELIER}`)
  } else {
    // The fallback covers an empty list of questions, which then reads as a skipped question with
    // an empty name.
    const { question, said } = told[0] ?? { question: '' }
    lines.push(
      said === undefined
        ? `The user skipped your question "${question}". Decide without the answer: ${TAKE_THE_LIKELIER}`
        : `The user answered your question "${question}": ${said}`,
    )
  }
  if (note) lines.push(`Their note: ${note}`)
  return lines
}

function pickedWords(pick: string, choices: ChooseQuestion['choices'] | undefined) {
  // Without choices there is nothing to tell apart, so the pick stays bare. With them, a pick that
  // matches none gets the remark.
  return !choices || isChoice(pick, choices) ? pick : `${pick} (in their own words)`
}

export function pageTakeoverModelNote({ page, stage, tab }: DataParts['pageTakeover']): string {
  // Any stage other than "taken" is told as the tab being given back.
  return stage === 'taken'
    ? systemNote`The user took over tab ${line(tab)}, at ${place(page)}, and that stopped your work. They may change the page while they have it.`
    : systemNote`The user gave tab ${line(tab)} back with Continue; it is now at ${place(page)}. Look at the page before going on, since they may have changed it, then carry on with what you were doing.`
}

/** The marked places follow after the note, because they contain text from files, which must not read as the app speaking. */
export function asksModelNote({ asks }: DataParts['asks']): string {
  const isOne = asks.length === 1
  // The three phrases change together to keep the grammar right: one mark gives "a place, with …
  // it", three give "3 places, each with … these".
  const [places, withWhat, them] = isOne ? ['a place', 'with', 'it'] : [`${asks.length} places`, 'each with', 'these']
  const note = systemNote`The user marked ${places} in their files, ${withWhat} what they want there: usually a change to make in the file, sometimes a question about it. "This", "here" and "it" in the message refer to ${them}.`
  return [note, ...asks.map((ask, index) => `${index + 1}. ${markedPlace(ask)}`)].join('\n')
}

function markedPlace({ context, excerpt, file, hasChanged, instruction, target }: DataParts['asks']['asks'][number]): string {
  // Without a mount there is no path to offer, so the model is told that reading the file will ask
  // the person first.
  const reach =
    file.mount === undefined
      ? 'no folder you can reach covers it yet: reading it asks the person first'
      : `you reach it at \`${line(file.mount)}\``
  // The lines below the first are indented by three spaces to sit under the text after "1. ". The
  // excerpt is quoted with `>` to set it off from its context, and either one adds no lines when
  // it is blank.
  return [
    `\`${line(file.name)}\`, ${line(target)} (\`${line(file.path)}\`; ${reach})`,
    ...(hasChanged ? ['   The text has changed since they marked it, so it may be elsewhere or gone. This is how it was:'] : []),
    ...linesOf(excerpt).map((each) => `   > ${each}`),
    ...linesOf(context).map((each) => `   ${each.trim()}`),
    instruction.trim() ? `   Asked: ${carried(instruction.trim())}` : '   No instruction of its own: the message says what to do with it.',
  ].join('\n')
}

/**
 * Blank or absent text gives no lines, where a plain split would give one empty line. `\r\n` is
 * tried first so that it counts as one break, and the Unicode separators are included so that text
 * after them gets its prefix too.
 */
const linesOf = (text = '') => (text.trim() ? carried(text.trim()).split(/\r\n|[\n\r\u2028\u2029]/) : [])
