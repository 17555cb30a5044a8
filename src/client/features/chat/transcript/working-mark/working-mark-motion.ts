/*
 * Turns the steps of the mark's run into browser animations, in stages. The steps give each dot a
 * target, the frames follow those targets with a delay, and a pose adds nods, breathing and rings
 * to a frame. The poses over one loop are then thinned to keyframes and wrapped in effects. The
 * run and the poses are computed on first use and shared by later calls, so the keyframes of all
 * pieces come from the same timeline.
 */
import { BREATH_TIME, breathAt, buildSteps, NOD_GAP, runTime, stepAt, type MarkStep } from './working-mark-run.ts'
import { APART, DOT_DRAWN_RADIUS, PAIR, placed, RESTING_RADIUS, ROUND_DRAWN_RADIUS, type MarkPiece } from './working-mark-pieces.ts'
import { thin, type Sample } from './thin.ts'

export { breathAt, buildSteps, stepAt } from './working-mark-run.ts'
export { thin } from './thin.ts'

// Computes the position of the mark's pieces over time, once, as keyframes for the browser. Lengths are pixels of the mark's box, and times
// are seconds from the start of the run.

/** Half the rate of a screen. Straight lines between these frames stay within the tolerances, and the mark is ready in half the time. */
const FPS = 30
/**
 * The longest run that is computed: 7200 frames at 30 a second are 240 seconds. A longer run is
 * cut off there.
 */
const FRAMES = 7200
/** How slowly the dots follow their target. */
const EASE = 0.12
const CENTER = 10
/** The merged dot is larger by this factor, so that it covers about as much area as the two dots. */
const MERGED_GROWTH = 1.8833333333333335
/**
 * Above 1, this leaves most of the growth to the end of the merge. Halfway together, the dots have
 * gained 0.5 ** 1.6, about a third of it.
 */
const CLOSING_CURVE = 1.6
const RADIUS_PER_SIZE = 1
/**
 * The share by which the radius grows at the height of a breath: 10%, or 16% for a deep one.
 */
const SWELL = 0.1
const DEEP_SWELL = 1.6
const NOD_HEIGHT = 2.6
const NOD_TIME = 0.44
const RIGHT_DOT_LAG = 0.07
const TURN_TIME = 0.8

const RING_REACH = 2
const DEEP_RING_REACH = 2.7
const RING_STRENGTH = 0.6
/**
 * A ring stays invisible until the glow exceeds this, so none shows while the dots are still far
 * from merged. At full glow, 0.6 remains as a factor.
 */
const RING_GLOW_FLOOR = 0.4
const ECHO_DELAY = 0.45
const ECHO_REACH = 2.2
const ECHO_STRENGTH = 0.4
const BLOOM_GROWTH = 6

/**
 * In pixels. Tracks that hold a scale divide it by the size at which the piece is drawn.
 */
const POSITION_TOLERANCE = 0.1
const OPACITY_TOLERANCE = 0.02

type Point = { x: number; y: number }
/**
 * The glow runs from 0, with the dots apart, to 1, with them together. It follows with the same
 * delay as the dots.
 */
type Frame = { left: Point; right: Point; size: number; glow: number }
type Round = { radius: number; opacity: number }
type MarkPose = { left: Point; right: Point; radius: number; ring?: Round; echo?: Round; bloom?: Round }

const easeOut = (part: number) => 1 - (1 - part) ** 3
/**
 * Slow at both ends and fast in the middle: 0.25 gives 0.0625, 0.5 gives 0.5 and 0.75 gives
 * 0.9375.
 */
const snap = (part: number) => (part < 0.5 ? 4 * part ** 3 : 1 - (2 - 2 * part) ** 3 / 2)

const isTogether = ({ kind }: MarkStep) => kind === 'breathe' || kind === 'merge'

/** The target of each dot. */
function goal(step: MarkStep, t: number): { left: Point; right: Point } {
  if (isTogether(step)) return { left: { x: CENTER, y: CENTER }, right: { x: CENTER, y: CENTER } }
  // A circle step turns the targets by half a turn within TURN_TIME and then holds them, with the
  // dots on exchanged sides. In the other steps apart, the angle is 0.
  const angle = step.kind === 'circle' ? Math.PI * snap(Math.min(1, (t - step.t) / TURN_TIME)) : 0
  const [x, y] = [APART * Math.cos(angle), APART * Math.sin(angle)]
  return { left: { x: CENTER - x, y: CENTER - y }, right: { x: CENTER + x, y: CENTER + y } }
}

/**
 * Each frame builds on the one before, so the frames have to be computed in order from the start.
 */
function buildFrames(steps: readonly MarkStep[], count = FRAMES + 1): Frame[] {
  // The share of the remaining way covered in one frame, here about 0.24. Deriving it from the
  // frame rate keeps the speed the same if FPS changes.
  const follow = 1 - Math.exp(-1 / (FPS * EASE))
  const nearer = (from: Point, to: Point) => ({ x: from.x + follow * (to.x - from.x), y: from.y + follow * (to.y - from.y) })
  let left = { x: CENTER, y: CENTER }
  let right = left
  let glow = 1
  return Array.from({ length: count }, (_, frame) => {
    const t = frame / FPS
    const { step } = stepAt(steps, t)
    const headed = goal(step, t)
    left = nearer(left, headed.left)
    right = nearer(right, headed.right)
    glow += follow * ((isTogether(step) ? 1 : 0) - glow)
    // 0 when the dots coincide and 1 at their full distance. The cap keeps the base of the power
    // below from going negative, which would give NaN.
    const parted = Math.min(1, Math.hypot(right.x - left.x, right.y - left.y) / (2 * APART))
    return { left, right, size: PAIR + MERGED_GROWTH * (1 - parted) ** CLOSING_CURVE, glow }
  })
}

const run = once(() => {
  const steps = buildSteps()
  const time = Math.min(runTime(steps), FRAMES / FPS)
  // Rounding up and adding one ensures a frame at or after the end, so the last moment of the loop
  // can be looked up.
  return { steps, frames: buildFrames(steps, Math.ceil(time * FPS) + 1), time }
})

export const workingMarkLoopTime = (): number => run().time

export function workingMarkAt(t: number): MarkPose {
  const { frames, steps } = run()
  // Positions come from the nearest frame, and times past the end use the last one. Breaths and
  // nods are computed from the exact time instead.
  const frame = frames[Math.min(Math.round(t * FPS), frames.length - 1)]
  if (!frame) throw new Error("The working mark's run has no frames")
  const { glow, left, right, size } = frame
  const breath = breathAt(steps, t)
  // The squared sine starts and ends flat at 0, so a breath sets in and fades without a jerk.
  const swell = breath ? SWELL * (breath.isDeep ? DEEP_SWELL : 1) * Math.sin(Math.PI * breath.progress) ** 2 : 0
  const { step } = stepAt(steps, t)
  // Subtracts because y grows downwards. The lag makes the right dot nod slightly after the left.
  const lifted = ({ x, y }: Point, lag: number) => ({ x, y: y - (step.kind === 'nod' ? nodLift(t - step.t - lag, step.nods) : 0) })
  const pose = { left: lifted(left, 0), right: lifted(right, RIGHT_DOT_LAG), radius: RADIUS_PER_SIZE * size * (1 + swell * glow) }
  if (!breath) return pose
  const age = t - breath.start
  const ring = ringAt(age, breath.isDeep ? DEEP_RING_REACH : RING_REACH, RING_STRENGTH, glow)
  if (!breath.isDeep) return { ...pose, ring }
  const height = Math.sin(Math.PI * breath.progress)
  const bloom = { radius: RESTING_RADIUS + BLOOM_GROWTH * height, opacity: height * glow }
  return { ...pose, ring, echo: ringAt(age - ECHO_DELAY, ECHO_REACH, ECHO_STRENGTH, glow), bloom }
}

function nodLift(time: number, nods: number): number {
  if (time < 0) return 0
  // Capped at the last nod, so time beyond it counts as rest instead of starting another.
  const nod = Math.min(Math.floor(time / NOD_GAP), nods - 1)
  const part = (time - nod * NOD_GAP) / NOD_TIME
  return part < 1 ? NOD_HEIGHT * Math.sin(Math.PI * part) ** 2 : 0
}

/**
 * Returns nothing before the ring starts or after one breath's time. Halfway, with a reach of 2
 * and full glow, the radius is 1.875 times the resting one and the opacity is 0.6 * 0.5 * 0.6 =
 * 0.18.
 */
function ringAt(age: number, reach: number, strength: number, glow: number): Round | undefined {
  if (age < 0 || age > BREATH_TIME) return undefined
  const part = age / BREATH_TIME
  return {
    opacity: strength * (1 - part) * Math.max(0, glow - RING_GLOW_FLOOR),
    radius: RESTING_RADIUS * (1 + (reach - 1) * easeOut(part)),
  }
}

/**
 * Leaves out the loop's end, which the thinning adds as a closing sample.
 */
const loopPoses = once(() => {
  const count = Math.floor(workingMarkLoopTime() * FPS)
  return Array.from({ length: count }, (_, frame) => ({ t: frame / FPS, pose: workingMarkAt(frame / FPS) }))
})

/**
 * Samples a piece's movement over the loop, reduced to the fewest samples. With `restarts`, a drop in the first value means that the piece
 * starts over. The track then jumps, so that a grown ring doesn't visibly shrink.
 */
function thinnedSamples(of: (pose: MarkPose) => number[], tolerances: readonly number[], restarts = false): Sample[] {
  const kept: Sample[] = []
  let stretch: Sample[] = []
  // Ends a stretch by holding its last values until the given time, then thins it by itself, so no
  // line is drawn across a restart.
  const close = (t: number) => {
    const last = stretch.at(-1)
    if (last) kept.push(...thin([...stretch, { t, values: last.values }], tolerances))
    stretch = []
  }
  for (const { pose, t } of loopPoses()) {
    const values = of(pose)
    // The new stretch begins at the time where the old one was closed. The two samples share an
    // offset, which makes the jump.
    if (restarts && stretch.length && values[0] < stretch[stretch.length - 1].values[0]) close(t)
    stretch.push({ t, values })
  }
  close(workingMarkLoopTime())
  return kept
}

/**
 * Rounding could push the last offset just past 1, which the browser rejects.
 */
const offsetOf = (t: number) => Math.min(1, t / workingMarkLoopTime())

export function roundKeyframes({
  drawn,
  of,
  restarts,
}: {
  of: (pose: MarkPose) => Round | undefined
  drawn: number
  restarts?: boolean
}): Keyframe[] {
  const values = (pose: MarkPose) => {
    // A missing piece becomes an invisible one at resting size, so the track has a value at each
    // sampled time.
    const { opacity, radius } = of(pose) ?? { opacity: 0, radius: RESTING_RADIUS }
    return [radius / drawn, opacity]
  }
  return thinnedSamples(values, [POSITION_TOLERANCE / drawn, OPACITY_TOLERANCE], restarts).map(({ t, values: [scale, opacity] }) => ({
    offset: offsetOf(t),
    opacity: Math.round(opacity * 1000) / 1000,
    transform: placed(scale),
  }))
}

export function dotKeyframes(side: 'left' | 'right'): Keyframe[] {
  const values = (pose: MarkPose) => [pose.radius / DOT_DRAWN_RADIUS, pose[side].x - CENTER, pose[side].y - CENTER]
  const tolerances = [POSITION_TOLERANCE / DOT_DRAWN_RADIUS, POSITION_TOLERANCE, POSITION_TOLERANCE]
  return thinnedSamples(values, tolerances).map(({ t, values: [scale, x, y] }) => ({ offset: offsetOf(t), transform: placed(scale, x, y) }))
}

/** Returns one effect for each piece, to be copied for every mark on screen. Pauses between pieces, so that a key press isn't delayed. */
export async function workingMarkEffects(): Promise<Record<MarkPiece['name'], KeyframeEffect>> {
  const timing = { duration: workingMarkLoopTime() * 1000, iterations: Infinity }
  // Takes a function so that the keyframes are computed after the pause and not before it.
  const effect = async (keyframes: () => Keyframe[]) => {
    await scheduler.yield()
    return new KeyframeEffect(null, keyframes(), timing)
  }
  const drawn = ROUND_DRAWN_RADIUS
  await scheduler.yield()
  // Computes the shared poses in a turn of their own. Otherwise the first effect would do that
  // work along with its own.
  loopPoses()
  return {
    left: await effect(() => dotKeyframes('left')),
    right: await effect(() => dotKeyframes('right')),
    bloom: await effect(() => roundKeyframes({ drawn, of: ({ bloom }) => bloom })),
    echo: await effect(() => roundKeyframes({ drawn, of: ({ echo }) => echo, restarts: true })),
    ring: await effect(() => roundKeyframes({ drawn, of: ({ ring }) => ring, restarts: true })),
  }
}

/**
 * Has to stay a function declaration: it is called further up while the module loads, which works
 * because declarations are hoisted.
 */
function once<Value>(make: () => Value): () => Value {
  // The wrapper object marks that a value was made, even if that value is undefined. If making it
  // throws, the next call tries again.
  let made: { value: Value } | undefined
  return () => (made ??= { value: make() }).value
}
