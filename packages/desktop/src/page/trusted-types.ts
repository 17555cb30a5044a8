import DOMPurify, { type Config } from 'dompurify'

/** Markup that the window's libraries need, and that a sanitiser would otherwise remove. */
const SETTINGS: Config = {
  FORCE_BODY: true, // Keeps a leading <style>.
  ADD_TAGS: ['foreignobject', 'semantics', 'annotation'], // For diagrams and formulas.
  HTML_INTEGRATION_POINTS: { foreignobject: true },
  ADD_ATTR: ['part', 'exportparts', 'dominant-baseline', 'encoding', 'shadowrootmode'],
  CUSTOM_ELEMENT_HANDLING: { tagNameCheck: /^media-/, attributeNameCheck: /^(?!on)[a-z-]+$/ }, // The parts of the media player.
}

type Policy = {
  createHTML(text: string, type: string, sink: string): string
  createScriptURL(address: string): string | null
}

/**
 * The window's policy for text that becomes markup or a script's address. Import this module before everything else. Markup is sanitised,
 * scripts come only from the built files, and text never becomes a script. What `DOMParser` reads isn't sanitised, so never move nodes of a
 * parsed document into the window.
 */
const contentPolicy: Policy = {
  createHTML: (text, _type, sink) => (sink === 'DOMParser parseFromString' ? text : DOMPurify.sanitize(text, SETTINGS)),
  createScriptURL(address) {
    const full = new URL(address, location.href).href
    return full.startsWith(new URL('/assets/', location.href).href) ? full : null
  },
}

type Factory = { createPolicy(name: string, policy: Policy): unknown }
const { trustedTypes } = globalThis as { trustedTypes?: Factory }
trustedTypes?.createPolicy('default', contentPolicy)
if (trustedTypes) shareSanitiserPolicy(trustedTypes)

/** Libraries create their own sanitisers, each of which asks for the same policy. The browser allows that only once. */
function shareSanitiserPolicy(factory: Factory) {
  const create = factory.createPolicy.bind(factory)
  let shared: unknown
  factory.createPolicy = (name, policy) => (name === 'dompurify' ? (shared ??= create(name, policy)) : create(name, policy))
}
