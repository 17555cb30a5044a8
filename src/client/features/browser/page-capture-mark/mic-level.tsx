import { useEffect, useState } from 'react'
import { cn } from '../../../kit/tools/cn.ts'

const LEVEL_BARS = 8
/** Speech rarely comes near the loudest level that a microphone can measure, so it is amplified for display. */
const GAIN = 2.5
/** The analyser's value for silence. */
const REST = 128

/** How many bars to light for a piece of sound. */
function barsLit(samples: Uint8Array): number {
  const peak = samples.reduce((most, sample) => Math.max(most, Math.abs(sample - REST)), 0) / REST
  return Math.round(Math.min(1, peak * GAIN) * LEVEL_BARS)
}

/** Shows how loud the microphone's input is. */
export function MicLevel({ stream }: { stream: MediaStream | undefined }) {
  const [lit, setLit] = useState(0)
  useEffect(() => {
    if (!stream?.getAudioTracks().length) return undefined
    const context = new AudioContext()
    const analyser = new AnalyserNode(context)
    context.createMediaStreamSource(stream).connect(analyser)
    const samples = new Uint8Array(analyser.fftSize)
    let frame = 0
    const measure = () => {
      analyser.getByteTimeDomainData(samples)
      setLit(barsLit(samples))
      frame = requestAnimationFrame(measure)
    }
    measure()
    return () => {
      cancelAnimationFrame(frame)
      void context.close()
    }
  }, [stream])
  return (
    <span aria-hidden className="flex flex-none items-center gap-0.5" data-slot="mic-level">
      {Array.from({ length: LEVEL_BARS }, (_, bar) => (
        <span
          className={cn('w-0.5 rounded-full', bar < lit ? 'bg-brand' : 'bg-foreground/15')}
          data-lit={bar < lit || undefined}
          key={bar}
          style={{ height: 5 + (bar % 4) * 3 }}
        />
      ))}
    </span>
  )
}
