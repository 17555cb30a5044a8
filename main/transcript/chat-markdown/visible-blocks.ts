/*
 * Turns the parts of a message into Markdown blocks for the exported conversation, dated by their
 * own creation time. Control goes from `visibleBlocks` through `visibleBlock`, which picks a
 * wording by part type and hands tool calls to `card`. An empty string means that there is nothing
 * to show, and `visibleBlocks` drops such parts. A message's own text keeps its Markdown and
 * passes through `selfContained`, while names, labels and answers are escaped with `words`.
 */
import { stripDictatedMarks } from '@tesselwick/shared/prompt-text/dictated.ts'
import { renderSkillMentionsAsText } from '@tesselwick/shared/prompt-text/skill-mentions.ts'
import { chooseQuestions } from '@tesselwick/workspace/lib/agent-tools/tools/choose.ts'
import { ConnectAppInputSchema } from '@tesselwick/workspace/lib/agent-tools/tools/connect-app.ts'
import type { DataParts } from '@tesselwick/workspace/lib/session-message/data-parts/catalogue.ts'
import type { SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'
import type { SessionMessagePart, ToolPart } from '@tesselwick/workspace/lib/session-message/part.ts'
import { isToolPart } from '@tesselwick/workspace/lib/session-message/predicates.ts'
import { permissionAnswerSentence } from '@tesselwick/workspace/lib/transcript/permission-answer.ts'
import { setupChangeSentence } from '@tesselwick/workspace/lib/transcript/setup-changes.ts'
import { clipLine, words } from './markdown-text.ts'
import { selfContained } from './self-contained.ts'
import { CLIP_LENGTH } from './work-lines.ts'

type VisibleBlock = { at: Date; text: string }

/** Returns what everybody sees of a message, with one block per visible part. For `shared`, see `selfContained`. */
export function visibleBlocks({ parts, role }: Pick<SessionMessage, 'parts' | 'role'>, shared?: ReadonlySet<string>): VisibleBlock[] {
  if (role === 'session-context') return []
  return parts.flatMap((part) => {
    const text = visibleBlock(part, shared)
    return text ? [{ at: part.metadata.createdAt, text }] : []
  })
}

function visibleBlock(part: SessionMessagePart, shared?: ReadonlySet<string>): string {
  // Tool calls are settled here, before the switch. The tools that `card` shows must stay in
  // `CARD_TOOLS` in `work-lines.ts`, or their calls would also appear in the work folds.
  if (isToolPart(part)) return card(part)
  switch (part.type) {
    case 'text':
      // `selfContained` comes last because it judges lines as they will stand in the export. Text
      // that is blank after trimming gives no block.
      return selfContained(stripDictatedMarks(renderSkillMentionsAsText(part.text)).trim(), shared)
    case 'file':
      return `${words(part.filename || 'A file')} (${words(part.mediaType)})`
    case 'data-attachments': {
      const { files, folders = [] } = part.data
      const names = [...files.map(({ filename }) => filename), ...folders.map(({ path }) => path)]
      return names.length ? `Sent: ${names.map(words).join(', ')}` : ''
    }
    case 'data-asks':
      // Clipping comes before escaping, so a cut can't split an escape.
      return part.data.asks
        .map(({ file, instruction, target }) => `- ${words(file.name)}, ${words(target)}: ${words(clipLine(instruction, CLIP_LENGTH))}`)
        .join('\n')
    case 'data-modelChange':
      return `Switched the model from ${modelName(part.data.from)} to ${modelName(part.data.to)}.`
    case 'data-permissionAnswer':
      return permissionAnswerSentence(part.data, words)
    case 'data-questionAnswer':
      return questionAnswer(part.data)
    case 'data-setupChanges':
      return part.data.changes
        .map((change) => {
          // Just the label is escaped here; the text around it is inserted as it is.
          const { after, before, label } = setupChangeSentence(change)
          return `${before}${words(label)}${after}`
        })
        .join('\n')
    case 'data-taskEvent':
      // Events without `stoppedBy` add no line. If none has it, the part gives no block.
      return part.data.events
        .flatMap(({ stoppedBy, title }) =>
          stoppedBy ? [`${stoppedBy === 'person' ? 'You' : 'The app'} stopped the task ${words(title)}.`] : [],
        )
        .join('\n')
    default:
      return ''
  }
}

const modelName = ({ modelId, name }: DataParts['modelChange']['from']) => words(name || modelId)

function questionAnswer({ answer, questions }: DataParts['questionAnswer']): string {
  const added = answer.note ? `You added: ${words(answer.note)}` : ''
  // Replies are matched to questions by position. A missing reply, or one without `picked`, gives
  // undefined, and the callers then say that the question was skipped.
  const chosen = (at: number) => {
    const reply = answer.replies[at]
    return reply && 'picked' in reply ? `You chose ${reply.picked.map((label) => `“${words(label)}”`).join(', ')}.` : undefined
  }
  // A single question isn't repeated. With two questions and a pick of “A” for the first alone,
  // the lines are the first question with "You chose “A”." and the second with "You skipped it."
  if (questions.length === 1) return [chosen(0) ?? 'You skipped the question.', added].filter(Boolean).join(' ')
  const lines = questions.map((question, at) => `${words(question)} ${chosen(at) ?? 'You skipped it.'}`)
  return [...lines, added].filter(Boolean).join('\n')
}

/** Shows a card by its questions. */
function card(call: ToolPart): string {
  if (call.type === 'tool-choose') {
    return chooseQuestions(call.input)
      .map(({ choices, question }) => [`Asked: ${words(question)}`, ...choices.map(({ label }) => `- ${words(label)}`)].join('\n'))
      .join('\n\n')
  }
  // Input that doesn't fit the schema is treated like a call of any other tool: no apps, so no
  // card.
  const input = call.type === 'tool-connect_app' ? ConnectAppInputSchema.safeParse(call.input).data : undefined
  // A single `slug` takes precedence over `slugs`.
  const apps = input?.slug ? [input.slug] : (input?.slugs ?? [])
  if (!apps.length) return ''
  return `Asked to connect ${apps.map(words).join(', ')}.${input?.reason?.trim() ? ` ${words(input.reason)}` : ''}`
}
