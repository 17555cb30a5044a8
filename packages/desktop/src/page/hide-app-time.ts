/**
 * Lets the page see when a click or key of the app's really came, and not its mark (`timeOfApp`). Many pages take a press for the echo of the
 * last one if too little time lies between the two, and would ignore the person's after an agent's. Runs in every frame of a guest before the
 * page's scripts, in their world. It is sent there as text, so it may use nothing from outside itself.
 */
export function hideAppTime(isSentByApp: (event: Event) => boolean) {
  const hide = (event: Event) => {
    if (isSentByApp(event)) Object.defineProperty(event, 'timeStamp', { value: performance.now() })
  }
  const listen = () => {
    // Enter and Space may also click, which then has the key's time.
    for (const type of ['pointerdown', 'mousedown', 'click', 'contextmenu', 'wheel', 'keydown', 'keypress', 'keyup'])
      addEventListener(type, hide, { capture: true, passive: true })
  }
  listen()
  // A document that is written anew loses its listeners. Nothing is added twice.
  new MutationObserver(listen).observe(document, { childList: true })
}
