import { useQuery } from '@tanstack/react-query'
import { useCallback, useEffect, useLayoutEffect, useRef, useState, useSyncExternalStore } from 'react'
import { liveOptions, rpcClient } from '../../../../common/base/rpc/client.ts'
import { useTabId } from '../../../../kit/hooks/active-tab.ts'
import { useLivePreferences } from '../../../../common/base/use-choice.ts'
import { playDictationCue } from './cues.ts'
import { createDictation, isDictating, type DictationServices, type DictationView, type Remember } from './dictation.ts'
import { createDictationNotices, logInToDictate } from './notices.ts'
import { MicCapture } from './recorder.ts'

/** The name under which the composer reports its dictation. */
export const COMPOSER = 'composer'

type DictationOptions = {
  /** Receives the dictated words, like `Deliver`. Returns false if it has no place for them. */
  onText: (words: string, instead?: string) => boolean | void
  /** Receives words that arrive after the field has closed. Without it, or if it fails, a notice shows them. */
  onLateText?: (words: string, instead?: string) => Promise<unknown>
  /** Needed if `stop` is told to send something. */
  remember?: Remember
  /** A short name of where the person dictates. */
  surface: string
}
export type DictationSession = DictationView & {
  /** Whether somebody is logged in to the app's own account; undefined until that is known. */
  isLoggedIn?: boolean
  start: () => void
  /** Stops recording. `onLanded` runs once the words are in their place. */
  stop: (onLanded?: () => void) => Promise<void>
  cancel: () => void
}

/**
 * Dictation into one field. If the field closes meanwhile, the recording stops. The words still go to a composer's draft, and those for any
 * other field to `onLateText`.
 */
export function useDictation({ onLateText, onText, remember, surface }: DictationOptions): DictationSession {
  const isLoggedIn = useQuery(liveOptions(rpcClient.auth.live.hasToken)()).data
  const preferences = useLivePreferences()
  const latest = useRef({ isLoggedIn, onLateText, onText, preferences, remember })
  useLayoutEffect(() => {
    latest.current = { isLoggedIn, onLateText, onText, preferences, remember }
  })
  const tabId = useTabId()
  const [{ dictation, notices }] = useState(() => {
    const made = createDictationNotices()
    return { notices: made, dictation: createDictation(servicesOf({ surface, tabId }, made)) }
  })
  const hasPlace = useRef(true)
  useEffect(() => {
    hasPlace.current = true
    return () => {
      hasPlace.current = surface === COMPOSER
      if (dictation.view().phase.kind === 'recording') void dictation.stop()
      else dictation.cancel()
    }
  }, [dictation, surface])

  const start = useCallback(() => {
    if (isDictating(dictation.view().phase)) return
    const now = latest.current
    if (now.isLoggedIn !== false)
      void dictation.start({
        deliver(words, instead) {
          if (hasPlace.current) return latest.current.onText(words, instead) !== false
          const late = latest.current.onLateText?.(words, instead) ?? Promise.reject(new Error('The field has closed'))
          late.catch(() => notices.withoutPlace(words))
          return false
        },
        remember: () => latest.current.remember?.() ?? (() => true),
        isSilent: now.preferences?.dictationSounds === false,
        microphone: now.preferences?.dictationMicrophone,
      })
    else if (surface === COMPOSER) logInToDictate()
    else notices.logIn()
  }, [dictation, notices, surface])
  const view = useSyncExternalStore(dictation.subscribe, dictation.view)
  return { ...view, cancel: dictation.cancel, isLoggedIn, start, stop: dictation.stop }
}

function servicesOf(
  { surface, tabId }: { surface: string; tabId: string | undefined },
  notices: DictationServices['notices'],
): DictationServices {
  const { access, feed, finish, live, transcribe } = rpcClient.dictation
  return {
    access: { request: () => access.request.call(), status: () => access.status.call() },
    cue: playDictationCue,
    devices: () => navigator.mediaDevices.enumerateDevices(),
    hold() {
      const held = new AbortController()
      void listenUntil(held.signal, tabId)
      return () => held.abort()
    },
    live: {
      feed: (id, audio) => feed.call({ audio, id }),
      finish: (id) => finish.call({ id }),
      listen: (signal) => live.listen.call({ surface }, { signal }),
    },
    notices,
    open: (deviceId) => MicCapture.open(deviceId),
    transcribe: (audio) => transcribe.call({ audio, surface }),
  }
}

/** Keeps a call to the main process open while a recording is in progress. */
async function listenUntil(signal: AbortSignal, tabId: string | undefined): Promise<void> {
  try {
    for await (const _ of await rpcClient.dictation.live.hold.call({ tabId }, { signal })) if (signal.aborted) return
  } catch {
    // Ending the recording aborts the call.
  }
}
