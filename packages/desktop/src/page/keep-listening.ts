/**
 * Keeps the listeners of our scripts in a frame whose document is written anew with `document.open`, which removes all of them. Many editors
 * of formatted text do that. Runs in every frame of a guest before our other scripts, and is sent there as text, so it may use nothing from
 * outside itself.
 */
export function keepListening() {
  type Listening = Parameters<typeof addEventListener>
  const listen = addEventListener.bind(globalThis)
  const kept: Listening[] = []
  // Only our own JavaScript world has this function. The page's scripts have theirs.
  globalThis.addEventListener = (...given: Listening) => {
    const [, , options] = given
    if (typeof options !== 'object' || !options.once) kept.push(given)
    listen(...given)
  }
  // Nothing is added twice.
  new MutationObserver(() => kept.forEach((given) => listen(...given))).observe(document, { childList: true })
}
