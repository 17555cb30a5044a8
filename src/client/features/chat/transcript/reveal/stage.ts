import { createContext, useContext } from 'react'
import { advance, SLOWEST_PACE, type RevealState } from './advance.ts'
import { revealCut } from './reveal-cut.ts'

type Listener = () => void
type Reveal = RevealState & {
  text: string
  isStreaming: boolean
  /** How much of the text may be drawn. It shrinks only if the text does. */
  cut: number
}

type StageClock = {
  now: () => number
  /** Calls back before the next frame is drawn. */
  nextFrame: (callback: () => void) => void
}

const windowClock: StageClock = {
  now: () => performance.now(),
  nextFrame: (callback) => void requestAnimationFrame(callback),
}

/**
 * Controls how a transcript is revealed: how much of each reply may show, and holds that keep rows back for a moment. Everything runs on
 * one clock, which a replay can slow down or stop. A render only reads from the stage and announces texts; listeners are called between
 * renders.
 */
export class Stage {
  private readonly clock: StageClock
  private readonly reveals = new Map<string, Reveal>()
  /** The ids of texts that a tick may advance. */
  private readonly behind = new Set<string>()
  private readonly holds = new Map<string, number>()
  private readonly listeners = new Map<string, Set<Listener>>()
  private readonly tickListeners = new Set<(elapsedMs: number) => void>()

  private rate = 1
  private elapsed = 0
  private readAt: number
  private tickedAt = 0
  private isTicking = false

  constructor(clock: StageClock = windowClock) {
    this.clock = clock
    this.readAt = clock.now()
  }

  /**
   * Announces the current state of a text. What it already contains on the first call is shown at once or, if it is held, revealed from its
   * beginning.
   */
  setTarget = (id: string, text: string, isStreaming: boolean, isHeld = false): void => {
    const known = this.reveals.get(id)
    if (!known) {
      const shown = isHeld ? 0 : text.length
      this.reveals.set(id, { text, isStreaming, shown, cut: shown, velocity: SLOWEST_PACE })
    } else {
      if (known.text === text && known.isStreaming === isStreaming) return
      known.text = text
      known.isStreaming = isStreaming
      known.shown = Math.min(known.shown, text.length)
      known.cut = Math.min(known.cut, text.length)
    }
    this.rouse(id)
  }

  /** How much of a text may be drawn, or undefined if all of it may. */
  cutOf = (id: string): number | undefined => {
    const reveal = this.reveals.get(id)
    return reveal && reveal.cut < reveal.text.length ? reveal.cut : undefined
  }

  isRevealing = (id: string): boolean => this.cutOf(id) !== undefined

  /** Calls back when more of a text may be drawn, or when the hold with this key ends. */
  subscribeReveal = (id: string, listener: Listener): (() => void) => {
    const own = this.listeners.get(id) ?? new Set()
    this.listeners.set(id, own.add(listener))
    return () => {
      own.delete(listener)
      if (own.size === 0 && this.listeners.get(id) === own) this.listeners.delete(id)
    }
  }

  hold = (key: string, ms: number): void => {
    this.holds.set(key, this.now() + ms)
    this.run()
  }

  isHeld = (key: string): boolean => this.holds.has(key)

  now = (): number => {
    const at = this.clock.now()
    this.elapsed += (at - this.readAt) * this.rate
    this.readAt = at
    return this.elapsed
  }

  setRate = (rate: number): void => {
    this.now()
    this.rate = rate
  }

  onTick = (listener: (elapsedMs: number) => void): (() => void) => {
    this.tickListeners.add(listener)
    this.run()
    return () => this.tickListeners.delete(listener)
  }

  private rouse(id: string) {
    if (!this.canMove(this.reveals.get(id))) return
    this.behind.add(id)
    this.run()
  }

  /** The last word of a streaming text waits for what follows it. Nothing ticks in the meantime. */
  private canMove(reveal: Reveal | undefined): boolean {
    return reveal !== undefined && (reveal.shown < reveal.text.length || (!reveal.isStreaming && reveal.cut < reveal.text.length))
  }

  private run() {
    if (this.isTicking) return
    this.isTicking = true
    this.tickedAt = this.now()
    this.clock.nextFrame(this.tick)
  }

  private readonly tick = () => {
    const now = this.now()
    const elapsedMs = now - this.tickedAt
    this.tickedAt = now
    const moved: string[] = []
    for (const id of this.behind) {
      const reveal = this.reveals.get(id)
      if (reveal && this.moveOn(reveal, elapsedMs)) moved.push(id)
      if (!this.canMove(reveal)) this.behind.delete(id)
    }
    for (const [key, until] of this.holds) {
      if (until > now) continue
      this.holds.delete(key)
      moved.push(key)
    }
    this.isTicking = this.behind.size > 0 || this.holds.size > 0 || this.tickListeners.size > 0
    if (this.isTicking) this.clock.nextFrame(this.tick)
    for (const listener of this.tickListeners) listener(elapsedMs)
    for (const id of moved) this.listeners.get(id)?.forEach((listener) => listener())
  }

  private moveOn(reveal: Reveal, elapsedMs: number): boolean {
    const { isStreaming, text } = reveal
    Object.assign(reveal, advance(reveal, text.length, elapsedMs, isStreaming))
    const cut = revealCut(text, Math.floor(reveal.shown), isStreaming)
    const isShort = cut - reveal.cut < shortestPiece(text, cut) && reveal.shown < text.length
    if (cut <= reveal.cut || isShort) return false
    reveal.cut = cut
    return true
  }
}

/** Each new piece redraws its whole paragraph, so a very long one grows by lines instead of words. */
const PIECES_OF_A_LINE = 200
const shortestPiece = (text: string, cut: number) => (cut - text.lastIndexOf('\n', cut - 1)) / PIECES_OF_A_LINE

/** Each transcript provides its own stage. Text outside a transcript uses this shared one. */
export const StageContext = createContext(new Stage())
export const useStage = (): Stage => useContext(StageContext)
