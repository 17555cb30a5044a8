import type { DictationText } from '../composer/prompt-document/dictation.ts'
import type { DictationView } from './session/dictation.ts'

type Shown = Pick<DictationView, 'live' | 'phase'>
const LISTENING = 'Listening…'

/** The line shown while there are no words yet. */
function quietLine({ live, phase }: Shown): string {
  if (phase.kind === 'starting' && phase.asking) return 'Waiting for microphone access…'
  if (phase.kind === 'recording' && (live?.status === 'lost' || live?.status === 'unavailable'))
    return live.settled ? 'The rest will appear when you stop' : 'Your words will appear when you stop'
  if (phase.kind === 'transcribing' && !phase.live) return 'Transcribing…'
  return LISTENING
}

/** What to show where the dictated words will go: the words heard so far, or why there are none. */
export function landingWords(shown: Shown): DictationText {
  const { live } = shown
  const line = quietLine(shown)
  if (line === LISTENING) return { settled: live?.settled ?? '', interim: live?.interim ?? '' }
  return { settled: live?.status === 'lost' ? live.settled : '', interim: line }
}
