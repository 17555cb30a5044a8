/**
 * Computes one frame of smooth scrolling to the bottom of a page that grows in jerks: a spring that trails the bottom by 300 ms and never
 * overshoots, so that nothing moves back. Velocities are in pixels per millisecond. The function's source runs inside the page, so it must
 * not use anything from outside.
 */
export function followStep(position: number, velocity: number, target: number, elapsedMs: number): [position: number, velocity: number] {
  // After a longer pause, such as in a hidden window, continue from the same place.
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
