import { useMemo } from 'react'
import { playScenario, SCENARIOS } from '../-scenarios/scenarios.ts'
import { useDebugSearch } from '../debug-address.ts'
import { ChatReplay } from './chat-replay.tsx'
import { PlayedScenario } from './played-scenario.tsx'

/** Plays a scripted chat or one of the workspace's own, frame by frame. */
export function TranscriptScreen() {
  const { chat, scenario } = useDebugSearch()
  const written = SCENARIOS.find(({ id }) => id === scenario) ?? SCENARIOS.at(0)
  const played = useMemo(() => (chat || !written ? undefined : playScenario(written)), [chat, written])
  if (chat) return <ChatReplay chatId={chat} key={chat} />
  return played && <PlayedScenario scenario={played} />
}
