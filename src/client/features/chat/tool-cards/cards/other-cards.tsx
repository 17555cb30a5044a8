/*
 * Holds the cards of four tools whose results are mostly words: a permission question, a loaded
 * skill, questions to the person and a piece of feedback. Each card returns null when it has
 * nothing to show, so such a call leaves no card behind. The questions take the most work, because
 * their answer can come from the call's output or from `given`, and further answers are listed
 * below it.
 */
import type { GivenOnCard } from '@tesselwick/workspace/lib/agent-tools/asks/drawn-ask.ts'
import { chooseQuestions } from '@tesselwick/workspace/lib/agent-tools/tools/choose.ts'
import type { QuestionAnswer } from '@tesselwick/workspace/lib/session-message/data-parts/shared.ts'
import type { ReactNode } from 'react'
import type { ToolCardProps } from '../../../../common/chats/contexts.ts'
import { elsewhereLine } from '../../transcript/permission-asks/ask-words.ts'
import { DID_NOT_WORK } from '../failure-sentence.ts'
import { StepSentence } from '../step-sentence.tsx'
import { ToolCard } from '../tool-card/tool-card.tsx'
import { toolInputOf, toolOutputOf } from './call-fields.ts'

/** The question is asked and answered on a card above the reply box. This only shows that it failed. */
export const ToolAskPermission = ({ part }: Pick<ToolCardProps, 'part'>) =>
  toolOutputOf('ask_permission', part)?.state === 'refused' ? <StepSentence>{DID_NOT_WORK}</StepSentence> : null

/** The skill that was loaded, with its description. */
export function ToolLoadSkill({ part }: ToolCardProps) {
  const answer = toolOutputOf('load_skill', part)
  // A successful output has the name in `skillName`, the others in `name`. Until an output can be
  // read, the name from the input is used, so the card can appear while the skill is still
  // loading.
  const name = answer?.state === 'success' ? answer.skillName : (answer?.name ?? toolInputOf('load_skill', part).name)
  if (!name) return null
  if (answer?.state === 'not-found') return <StepSentence>There is no skill called “{name}”.</StepSentence>
  return (
    <ToolCard>
      <SkillRow description={answer?.description} name={name} />
    </ToolCard>
  )
}

const SkillRow = ({ description, name }: { description?: string; name: string }) => (
  <div className="px-3.5 py-2.5">
    <p className="font-mono text-sm wrap-anywhere">{name}</p>
    {description && <p className="mt-0.5 text-sm text-pretty text-muted-foreground">{description}</p>}
  </div>
)

/**
 * A reply without `picked` counts as skipped. One that picked Red and Blue becomes "Red, Blue".
 */
const replyWords = (reply: QuestionAnswer['replies'][number]) => ('picked' in reply ? reply.picked.join(', ') : 'Skipped')

/**
 * Commas join the choices within a reply, and semicolons separate the replies and the note. Red
 * and Blue, then a skipped question and the note "Soon", end the line with "Red, Blue; Skipped;
 * Soon". An empty note is left out.
 */
export const otherAnswerLine = ({ answer: { note, replies }, by }: GivenOnCard) =>
  `Another answer, from ${by}: ${[...replies.map(replyWords), ...(note ? [note] : [])].join('; ')}`

/** The agent's questions, with the person's answers. `given` are those that the call doesn't tell. */
export function ToolChoose({ given = [], part }: ToolCardProps & { given?: readonly GivenOnCard[] }) {
  const output = toolOutputOf('choose', part)
  // Finds the first answer that still has to reach the computer named in `awaits`. It fills the
  // card only while the output has no answer of its own.
  const onItsWay = given.find(({ awaits }) => awaits !== undefined)
  const answer = output?.answer ?? onItsWay?.answer
  // Compares by identity, so just the entry found above is left out. A second one that awaits a
  // computer is still listed with the others.
  const others = given.filter((each) => each !== onItsWay)
  const replies = answer?.replies ?? []
  const questions = chooseQuestions(part.input)
  if (!questions.length) return null
  return (
    <ToolCard>
      <dl className="flex flex-col gap-2 px-3.5 py-2.5 text-sm">
        {questions.map(({ question }, index) => {
          // Replies belong to questions by position, so both lists must keep the same order. A
          // question without a reply keeps its place with an empty answer.
          const reply = replies[index]
          return (
            <div key={index}>
              <dt className="text-pretty text-muted-foreground">{question}</dt>
              <dd className="font-medium">{reply && replyWords(reply)}</dd>
            </div>
          )
        })}
        {answer?.note && <dd className="text-pretty">{answer.note}</dd>}
        {output?.inReply && <dd className="text-muted-foreground">Answered in a message</dd>}
        {onItsWay?.awaits !== undefined && !output?.answer && (
          <dd className="text-muted-foreground">
            {elsewhereLine({ answered: { by: onItsWay.by, taken: false }, computer: onItsWay.awaits })}
          </dd>
        )}
        {others.map((other, index) => (
          <dd className="text-pretty text-muted-foreground" key={index}>
            {otherAnswerLine(other)}
          </dd>
        ))}
      </dl>
    </ToolCard>
  )
}

export function ToolOfferFeedback({ children, part }: ToolCardProps & { children?: ReactNode }) {
  const { title, writeup } = toolInputOf('offer_feedback', part)
  // Either field can arrive before the other, and one is enough to draw the card. The children
  // also wait until then.
  if (!title && !writeup) return null
  return (
    <ToolCard className="px-3.5 py-2.5">
      {title && <p className="text-sm font-medium">{title}</p>}
      {writeup && <p className="mt-0.5 text-sm text-pretty whitespace-pre-wrap text-muted-foreground">{writeup}</p>}
      {children}
    </ToolCard>
  )
}
