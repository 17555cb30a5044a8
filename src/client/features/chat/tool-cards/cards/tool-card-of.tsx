/*
 * Chooses the component that draws a tool call. A failed call goes straight to its error.
 * Otherwise the part's type gives a name, which is looked up first among the cards from the
 * transcript services and then in the built-in table, with a generic card if neither has it.
 */
import type { ToolName } from '@tesselwick/workspace/lib/agent-tools/tools/tool-schemas.ts'
import type { ComponentType } from 'react'
import { useTranscriptServices, type ToolCardProps } from '../../../../common/chats/contexts.ts'
import { late } from '../../../../kit/ui/late.tsx'
import { ToolCallError } from '../tool-call-error.tsx'
import { BashCard } from './bash-card.tsx'
import { ConnectAppCard } from './connect-app-card.tsx'
import { ToolEditFile, ToolReadFile, ToolWriteFile } from './file-cards.tsx'
import { ToolAskPermission, ToolChoose, ToolLoadSkill, ToolOfferFeedback } from './other-cards.tsx'
import { ToolUnavailable } from './unavailable-card.tsx'
import { ToolWebFetch, ToolWebSearch } from './web-cards.tsx'

/**
 * The dynamic import means that loading this module doesn't load the image card's code as well.
 */
const ToolGenerateImage = late(async () => (await import('../generated-image/generate-image-card.tsx')).ToolGenerateImage)

/**
 * The `Record` type makes the compiler ask for a card whenever a tool is added to `ToolName`.
 */
const CARDS: Record<ToolName, ComponentType<ToolCardProps>> = {
  ask_permission: ToolAskPermission,
  bash: BashCard,
  choose: ToolChoose,
  connect_app: ConnectAppCard,
  edit_file: ToolEditFile,
  generate_image: ToolGenerateImage,
  load_skill: ToolLoadSkill,
  offer_feedback: ToolOfferFeedback,
  read_file: ToolReadFile,
  unavailable: ToolUnavailable,
  web_fetch: ToolWebFetch,
  web_search: ToolWebSearch,
  write_file: ToolWriteFile,
}

/** The card of a call's tool, or one sentence for a call that failed. */
export function ToolCardOf(props: ToolCardProps) {
  const { cards } = useTranscriptServices()
  const { state, type } = props.part
  if (state === 'output-error') return <ToolCallError part={props.part} />
  // For example, "tool-web_search" becomes "web_search". The slice drops five characters without
  // checking what they are.
  const name = type.slice('tool-'.length)
  // The own-property check matters because names come from stored data. A plain lookup of
  // "constructor" in CARDS would find the function inherited from Object.prototype and try to
  // render it.
  const Card = cards?.[name] ?? (Object.hasOwn(CARDS, name) ? CARDS[name as ToolName] : ToolUnavailable)
  return <Card {...props} />
}
