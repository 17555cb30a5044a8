/*
 * Shows the dictation controls and keeps the composer informed through onTake. While a dictation
 * is under way, the composer gets its words and, once the starting phase is over, a way to send;
 * otherwise it gets undefined.
 */
import { useCallback, useEffect, useLayoutEffect, useRef } from 'react'
import { usePlatform } from '../../../common/providers/use-platform.ts'
import type { ComposerDictationProps } from '../composer/composer-services.ts'
import { DictationControls } from './dictation-controls.tsx'
import { landingWords } from './landing-words.ts'
import { isDictating } from './session/dictation.ts'
import { COMPOSER, useDictation } from './session/use-dictation.ts'

/** The composer's microphone button. Renders nothing if the app has no platform for speech. */
export function ComposerDictation(props: ComposerDictationProps) {
  return usePlatform().hasAccounts && <Controls {...props} />
}

function Controls({ disabled, onSend, onTake, onText, remember }: ComposerDictationProps) {
  const dictation = useDictation({ onText, remember, surface: COMPOSER })
  const { phase, stop } = dictation
  const isUnderWay = isDictating(phase)
  const isSpeaking = isUnderWay && phase.kind !== 'starting'
  const { interim, settled } = landingWords(dictation)
  const latestSend = useRef(onSend)
  useLayoutEffect(() => {
    latestSend.current = onSend
  })
  // Reads onSend only when stop calls back, so the newest one runs. A new onSend also doesn't
  // change `send`, which would report the words again.
  const send = useCallback(() => stop(() => latestSend.current()), [stop])
  useEffect(() => {
    onTake(isUnderWay ? { words: { interim, settled }, ...(isSpeaking && { send: () => void send() }) } : undefined)
  }, [interim, isSpeaking, isUnderWay, onTake, send, settled])
  // Kept apart from the effect above, so that new words don't clear the report in between.
  useEffect(() => () => onTake(undefined), [onTake])
  return <DictationControls dictation={dictation} disabled={disabled} size="sm" />
}
