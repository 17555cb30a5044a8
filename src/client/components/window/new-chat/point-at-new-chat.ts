const SHOWN_MS = 900
/** The box, or what stands in its place until there is a model to talk to. */
const PLACES = ['[data-slot=composer]', 'section > :last-child']

/** Answers a press of "New" where a new chat is up already: a ring shows where it is written, and the keyboard goes there. */
export function pointAtNewChat(): void {
  const screen = document.querySelector('[data-app-tab-active] [data-slot=new-chat]')
  const place = PLACES.map((each) => screen?.querySelector<HTMLElement>(each)).find((each) => each)
  if (!place) return
  const ring = { outline: '3px solid color-mix(in srgb, var(--ring) 50%, transparent)', outlineOffset: '0px' }
  place.animate([ring, { ...ring, offset: 0.6 }, { ...ring, outlineColor: 'transparent' }], { duration: SHOWN_MS, easing: 'ease-out' })
  place.querySelector<HTMLElement>('[contenteditable=true], button, input')?.focus()
}
