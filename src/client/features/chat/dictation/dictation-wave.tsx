/*
 * Draws the volume of a live recording as a strip of bars that moves to the left. While a stream
 * is given, a timer samples the level, puts it in front of the recent ones and repaints the whole
 * canvas from that list. No React state is involved, so a new level causes no render. A change of
 * stream or an unmount stops the timer, closes the audio context and wipes the canvas.
 */
import { useEffect, useRef } from 'react'
import { cn } from '../../../kit/tools/cn.ts'

const WAVE_STEP_MS = 50
const WAVE_BAR_PX = 2
const WAVE_GAP_PX = 1
/** The level of a voice close to the microphone. */
const LOUD = 0.25

/** The volume of the last moments, with the latest on the right. Without a stream the space stays empty. */
export function DictationWave({ className, stream }: { className?: string; stream: MediaStream | undefined }) {
  const canvas = useRef<HTMLCanvasElement>(null)
  useEffect(() => {
    const element = canvas.current
    if (!element || !stream) return undefined
    const listening = listenTo(stream)
    const levels: number[] = []
    const timer = setInterval(() => {
      levels.unshift(listening.level())
      // Keeps just as many levels as fit: a canvas 64 pixels wide gives ceil(64 / 3) = 22 bars,
      // about 1.1 seconds.
      levels.length = Math.min(levels.length, Math.ceil(element.clientWidth / (WAVE_BAR_PX + WAVE_GAP_PX)))
      draw(element, levels)
    }, WAVE_STEP_MS)
    return () => {
      clearInterval(timer)
      listening.end()
      element.getContext('2d')?.clearRect(0, 0, element.width, element.height)
    }
  }, [stream])
  return <canvas aria-hidden className={cn('h-5 w-16 text-brand-ink', className)} data-slot="dictation-wave" ref={canvas} />
}

function listenTo(stream: MediaStream) {
  const context = new AudioContext()
  const analyser = new AnalyserNode(context, { fftSize: 1024 })
  context.createMediaStreamSource(stream).connect(analyser)
  const samples = new Float32Array(analyser.fftSize)
  return {
    /** Between 0 and 1. */
    level() {
      analyser.getFloatTimeDomainData(samples)
      const power = samples.reduce((sum, sample) => sum + sample * sample, 0) / samples.length
      // The root mean square, relative to `LOUD`: 0.05 gives 0.2, and 0.25 or more gives 1.
      return Math.min(1, Math.sqrt(power) / LOUD)
    },
    end: () => void context.close(),
  }
}

function draw(element: HTMLCanvasElement, levels: readonly number[]): void {
  const { clientHeight: height, clientWidth: width } = element
  const pen = element.getContext('2d')
  if (!pen) return
  // Matches the resolution of the screen, even in a zoomed window.
  const scale = devicePixelRatio * (element.getBoundingClientRect().width / width || 1)
  // Setting the size also clears the canvas and resets its transform, so the scale below doesn't
  // build up.
  element.width = Math.round(width * scale)
  element.height = Math.round(height * scale)
  pen.scale(scale, scale)
  pen.fillStyle = getComputedStyle(element).color
  for (const [index, level] of levels.entries()) {
    const bar = Math.max(WAVE_BAR_PX, level * height)
    pen.fillRect(width - WAVE_BAR_PX - index * (WAVE_BAR_PX + WAVE_GAP_PX), (height - bar) / 2, WAVE_BAR_PX, bar)
  }
}
