/**
 * One frame of a scroll position's way to the foot of a page that grows in jerks: a spring that trails it by 300 ms and never runs past
 * it, so that nothing moves back. Velocities are in pixels per millisecond. Its source runs inside the page: it uses nothing from outside.
 */
export function followStep(position: number, velocity: number, target: number, elapsedMs: number): [position: number, velocity: number] {
  // A window that was away for longer goes on from where it was.
  const dt = Math.min(Math.max(elapsedMs, 0), 64)
  const omega = 2 / 300
  const x = omega * dt
  const decay = 1 / (1 + x + 0.48 * x ** 2 + 0.235 * x ** 3)
  const change = position - target
  const pull = (velocity + omega * change) * dt
  const next = target + (change + pull) * decay
  if (change <= 0 ? next > target : next < target) return [target, 0]
  return [next, (velocity - omega * pull) * decay]
}
