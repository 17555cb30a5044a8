import { useLayoutEffect, type RefObject } from 'react'
import { useMessageScroller } from '../transcript/message-scroller/index.ts'
import { Transcript, type TranscriptProps } from '../transcript/turn/transcript.tsx'

/** The transcript inside its scroller. Sets up the slide that brings a sent message into its place. */
export function TranscriptStream({ slideToSentRef, ...transcript }: TranscriptProps & { slideToSentRef: RefObject<() => void> }) {
  const { armSlide } = useMessageScroller()
  useLayoutEffect(() => {
    slideToSentRef.current = armSlide
    return () => {
      slideToSentRef.current = () => {}
    }
  }, [armSlide, slideToSentRef])
  return <Transcript {...transcript} />
}
