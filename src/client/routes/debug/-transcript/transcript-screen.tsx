import { useMemo } from 'react'
import { playScenario, SCENARIOS } from '../-scenarios/scenarios.ts'
import { useDebugSearch } from '../debug-address.ts'
import { ChatReplay } from './chat-replay.tsx'
import { PlayedScenario } from './played-scenario.tsx'

/** A chat played back frame by frame: one that was written for it, or one of the workspace's own. */
export function TranscriptScreen() {
  const { chat, scenario } = useDebugSearch()
  const written = SCENARIOS.find(({ id }) => id === scenario) ?? SCENARIOS.at(0)
  const played = useMemo(() => (chat || !written ? undefined : playScenario(written)), [chat, written])
  if (chat) return <ChatReplay chatId={chat} key={chat} />
  return played && <PlayedScenario scenario={played} />
}
