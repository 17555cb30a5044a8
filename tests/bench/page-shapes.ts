/*
 * Supplies the test pages that a small local server hands out, each with shell commands for an
 * agent and the output that they must give. The server finds a shape by the first part of the
 * address and either sends its text or lets its function answer; site spreads one shape over
 * several addresses. The agent opens the page, reads its title and then runs the commands in order
 * in the same shell, so later ones build on what earlier ones did. Many pages report success
 * through document.title, which the agent reads back after a click.
 */
import type { IncomingMessage, ServerResponse } from 'node:http'

/**
 * Pages like those of real sites, and what an agent does in each. The name is the page's address and, unless `title` says otherwise, the
 * title that the agent must be told after opening it.
 */
type PageShape = {
  /**
   * Also the key by which the server finds the page and the start of the names of the output
   * files, so it must be unique and free of slashes, question marks and spaces. Several pages
   * repeat it in their own links and redirects: whoever renames redirect must also change
   * /redirect/1 and /redirect/2.
   */
  name: string
  /**
   * A string is sent with status 200 as HTML. Even an empty one counts as a page, because the
   * server answers 404 only for undefined. A function has to answer by itself, and some here
   * deliberately never finish.
   */
  page: string | ((asked: Asked) => void)
  /**
   * Only a missing title falls back to the name. An empty string stays and demands that the agent
   * is told no title at all, as for JSON. The comparison takes just the first line that the agent
   * prints.
   */
  title?: string
  /** Commands in the agent's shell, each with its expected output. */
  does?: readonly (readonly [line: string, prints: string])[]
}
/**
 * What a page's function gets for one request. The server has already set the content type to
 * text/html, and a function that passes another one to writeHead replaces it. For /redirect/1 the
 * rest is /1, for /redirect it is the empty string, and a query is left out of it.
 */
type Asked = {
  /**
   * Needed where the answer depends on what the browser sends, such as the cookie of sign-in.
   */
  request: IncomingMessage
  /**
   * Belongs to the page's function from here on: the server neither ends it nor sets a time limit,
   * so a function that doesn't call end leaves the browser waiting.
   */
  response: ServerResponse
  /** The rest of the address after the page's name. */
  rest: string
  /** The address of the same server as another site. */
  other: string
}

/**
 * The arguments go into the markup unescaped, so body and head can carry tags and scripts, and the
 * name must be plain text. The closing tags of body and html stand together at the end, and
 * endless-body looks for exactly that text to cut it off. Change both together.
 */
const titled = (name: string, body: string, head = '') =>
  `<!doctype html><html lang="en"><head><title>${name}</title>${head}</head><body>${body}</body></html>`
/**
 * The argument lands in a quoted string within a quoted attribute, so it must contain neither kind
 * of quote. The shadow root pages also put the whole button between backticks in a script, so the
 * markup must stay free of backticks as well. The label Go is what press searches for.
 */
const button = (says = 'done') => `<button onclick="document.title = '${says}'">Go</button>`
/**
 * Reads the title as it is at that moment. Commands whose effect comes a little later sleep first,
 * such as the 0.2 seconds of hidden-file-inputs, whose page has to read two files before it sets
 * its title.
 */
const TITLE = 'agent-browser get title'
/**
 * The benchmark defines press as a shell function: it lists the interactive elements, takes the
 * first line that matches the name and clicks that element. Only the first word reaches it, so the
 * button Sign in is pressed as Sign. The semicolon lets the title be read even after a failed
 * click, so the output shows both.
 */
const press = (name: string) => `press ${name}; ${TITLE}`

/** Serves a page at its own address, and the files that it refers to below it. */
const site = (pages: Record<string, string | ((asked: Asked) => void)>) => (asked: Asked) => {
  // The key is the rest of the address: the empty string for the page itself, /on for what lies
  // below it.
  const page = pages[asked.rest]
  // An address that isn't listed gets an empty answer with status 200, not a 404. A listed
  // function that does nothing leaves its request open, and this is how the endless pages get a
  // picture, script or frame that never arrives.
  if (typeof page === 'function') page(asked)
  else asked.response.end(page ?? '')
}

/**
 * The benchmark runs these in order, up to twenty in one shell call, or only those named on its
 * command line. A command passes if any line of its output ends with the expected text, so /empty
 * matches the full address that get url prints, and an empty expectation accepts any output.
 * Commands hide the chatter of their intermediate steps in /dev/null, which leaves the line that
 * matters. The files bill.txt and other.txt, which the upload commands need, are written at the
 * start of each call.
 */
export const PAGE_SHAPES: readonly PageShape[] = [
  // How pages arrive
  { name: 'plain', page: titled('plain', button()), does: [[press('Go'), 'done']] },
  {
    name: 'slow-title',
    // Tests that opening a page waits for a title that comes late in the stream.
    page: ({ response }) => {
      // The first write sends the headers too, so the browser has 200 paragraphs to show while the
      // response is still open.
      response.write('<!doctype html>' + '<p>More to come</p>'.repeat(200))
      // For half a second there is no title, and whoever reads it then gets an empty one. It
      // arrives after the paragraphs, so the parser puts it in the body, where document.title
      // still finds it.
      setTimeout(() => response.end('<title>slow-title</title>'), 500)
    },
  },
  {
    name: 'redirect',
    page: site({
      '': ({ response }) => response.writeHead(302, { location: '/redirect/1' }).end(),
      '/1': ({ response }) => response.writeHead(303, { location: '/redirect/2' }).end(),
      '/2': titled('redirect', ''),
    }),
  },
  {
    name: 'script-redirect',
    page: site({ '': '<title>Wait</title><script>location.replace("/script-redirect/on")</script>', '/on': titled('script-redirect', '') }),
  },
  {
    name: 'meta-refresh',
    page: site({
      '': '<title>Wait</title><meta http-equiv="refresh" content="0;url=/meta-refresh/on">',
      '/on': titled('meta-refresh', ''),
    }),
  },
  {
    name: 'posted-redirect',
    page: site({
      '': '<title>Wait</title><form method="post" action="/posted-redirect/on"></form><script>document.forms[0].submit()</script>',
      '/on': titled('posted-redirect', ''),
    }),
  },
  {
    name: 'not-found',
    // Unlike the server's own 404 for unknown names, this one has a body. The agent must be told
    // the title in spite of the status, and the link must work: it leads to the shape plain, whose
    // title is the expected output.
    page: ({ response }) => response.writeHead(404).end(titled('not-found', '<a href="/plain">Home</a>')),
    does: [[press('Home'), 'plain']],
  },
  {
    name: 'server-error',
    // The agent has to see the text that came with the status 500, not merely learn that the page
    // failed.
    page: ({ response }) => response.writeHead(500).end(titled('server-error', 'Sorry')),
    does: [['agent-browser get text body', 'Sorry']],
  },
  { name: 'empty', page: '', title: '', does: [['agent-browser get url', '/empty']] },
  {
    name: 'old-charset',
    // In this charset ü is the single byte 0xFC, and only the header says so. Read as UTF-8, that
    // byte would be invalid and the title would come out garbled. The Buffer matters too: a plain
    // string passed to end would be sent as UTF-8, in two bytes. The title is given separately
    // because the name is an address.
    page: ({ response }) =>
      response.writeHead(200, { 'content-type': 'text/html; charset=iso-8859-1' }).end(Buffer.from('<title>Müller</title>', 'latin1')),
    title: 'Müller',
  },
  {
    name: 'xhtml',
    // This content type selects the XML parser, which forgives no unclosed tag. Without the xmlns
    // attribute the elements wouldn't be HTML and the page would have no title, so the markup is
    // written out here: titled adds no namespace.
    page: ({ response }) =>
      response
        .writeHead(200, { 'content-type': 'application/xhtml+xml' })
        .end('<html xmlns="http://www.w3.org/1999/xhtml"><head><title>xhtml</title></head><body><p>Strict</p></body></html>'),
    does: [['agent-browser get text body', 'Strict']],
  },
  {
    name: 'json',
    // The browser shows JSON in a document of its own that has no title, hence the empty one
    // below. The text of its body must be the JSON exactly as it was sent, without added spaces.
    page: ({ response }) => response.writeHead(200, { 'content-type': 'application/json' }).end('{"rooms":12}'),
    title: '',
    does: [['agent-browser get text body', '{"rooms":12}']],
  },
  {
    name: 'plain-text',
    // Here too the browser builds the document around the text, so there is a body to read but no
    // title.
    page: ({ response }) => response.writeHead(200, { 'content-type': 'text/plain' }).end('Twelve rooms'),
    title: '',
    does: [['agent-browser get text body', 'Twelve rooms']],
  },
  {
    name: 'drawing',
    // The root of this document is an svg element, so it has no body. The browser takes the title
    // from the title element directly below the root, which works only with the SVG namespace.
    page: ({ response }) =>
      response
        .writeHead(200, { 'content-type': 'image/svg+xml' })
        .end('<svg xmlns="http://www.w3.org/2000/svg"><title>drawing</title><circle r="9"/></svg>'),
  },

  // Pages that never finish
  {
    name: 'endless-picture',
    page: site({ '': titled('endless-picture', '<img src="/endless-picture/x">' + button()), '/x': () => {} }),
    does: [[press('Go'), 'done']],
  },
  {
    name: 'endless-script',
    page: site({ '': titled('endless-script', button() + '<script src="/endless-script/x"></script>'), '/x': () => {} }),
    does: [[press('Go'), 'done']],
  },
  {
    name: 'endless-body',
    // Without a call to end, the document stays open and its load event never comes. The button
    // stands before the cut, so it is parsed and can be pressed meanwhile. An agent that waited
    // for the page to load would hang here.
    page: ({ response }) => void response.write(titled('endless-body', button()).replace('</body></html>', '<p>and so on')),
    does: [[press('Go'), 'done']],
  },
  {
    name: 'endless-frame',
    page: site({ '': titled('endless-frame', button() + '<iframe src="/endless-frame/x"></iframe>'), '/x': () => {} }),
    does: [[press('Go'), 'done']],
  },
  {
    name: 'event-stream',
    page: site({
      '': titled(
        'event-stream',
        '<output></output><script>new EventSource("/event-stream/x").onmessage = ({ data }) => { document.querySelector("output").textContent = data }</script>',
      ),
      '/x': ({ response }) => void response.writeHead(200, { 'content-type': 'text/event-stream' }).write('data: Live\n\n'),
    }),
    does: [['agent-browser wait --text Live; agent-browser get text output', 'Live']],
  },
  {
    name: 'busy',
    page: titled('busy', button() + '<script>const until = Date.now() + 1500; while (Date.now() < until);</script>'),
    does: [[press('Go'), 'done']],
  },
  {
    name: 'restless',
    page: titled(
      'restless',
      button() +
        '<ul></ul><script>setInterval(() => { const row = document.createElement("li"); row.textContent = Math.random(); document.querySelector("ul").replaceChildren(row) }, 5)</script>',
    ),
    does: [[press('Go'), 'done']],
  },

  // Frames and shadow roots
  {
    name: 'frame',
    page: site({
      '': titled('frame', '<iframe src="/frame/in"></iframe>'),
      '/in': `<button onclick="parent.document.title = 'done'">Go</button>`,
    }),
    does: [[press('Go'), 'done']],
  },
  {
    name: 'frames-within-frames',
    // Answers for every depth of the nest. The button sits in the innermost frame and the title
    // that counts belongs to the outermost page. Scripts can't reach into a document of another
    // origin, as the shape frame does with parent.document, so the button sends a message to top,
    // and the listener there sets the title.
    page: ({ other, response, rest }) => {
      // The page's own address has an empty rest, and Number of an empty string is 0. For /2 it is
      // 2.
      const depth = Number(rest.slice(1))
      const inner = `${depth % 2 ? '' : other}/frames-within-frames/${depth + 1}`
      // Depths 0, 1 and 2 each hold one more frame, with heights of 400, 300 and 200 pixels so
      // that each fits into the one around it. Depth 3 ends the nest with the button; without this
      // limit the frames would go on.
      if (depth < 3)
        response.end(
          titled(
            'frames-within-frames',
            `<p id="said"></p><iframe width="400" height="${400 - depth * 100}" src="${inner}"></iframe><script>onmessage = ({ data }) => { document.title = data }</script>`,
          ),
        )
      else response.end(`<button onclick="top.postMessage('done', '*')">Go</button>`)
    },
    does: [[press('Go'), 'done']],
  },
  {
    name: 'frameset',
    page: site({
      '': '<html><head><title>frameset</title></head><frameset cols="50%,50%"><frame src="/frameset/in"><frame src="/plain"></frameset></html>',
      '/in': `<button onclick="parent.document.title = 'done'">Start</button>`,
    }),
    does: [[press('Start'), 'done']],
  },
  {
    name: 'shadow-root',
    page: titled('shadow-root', `<div id="host"></div><script>host.attachShadow({ mode: 'open' }).innerHTML = \`${button()}\`</script>`),
    does: [[press('Go'), 'done']],
  },
  {
    name: 'closed-shadow-root',
    page: titled(
      'closed-shadow-root',
      `<div id="host"></div><script>host.attachShadow({ mode: 'closed' }).innerHTML = \`${button()}\`</script>`,
    ),
    does: [[press('Go'), 'done']],
  },
  {
    name: 'nested-shadow-roots',
    page: titled(
      'nested-shadow-roots',
      `<my-box depth="4"></my-box><script>
      customElements.define('my-box', class extends HTMLElement {
        connectedCallback() {
          const depth = Number(this.getAttribute('depth'))
          this.attachShadow({ mode: 'open' }).innerHTML = depth ? '<my-box depth="' + (depth - 1) + '"></my-box>' : \`${button()}\`
        }
      })</script>`,
    ),
    does: [[press('Go'), 'done']],
  },

  // Single-page apps
  {
    name: 'script-title',
    page: '<!doctype html><div id="root"></div><script>addEventListener("DOMContentLoaded", () => { document.title = "script-title" })</script>',
  },
  {
    name: 'app-with-history',
    page: titled(
      'app-with-history',
      `<a href="/app-with-history/rooms">Rooms</a><script>
      const show = () => { document.title = location.pathname }
      document.querySelector('a').onclick = (event) => { event.preventDefault(); history.pushState(0, '', event.target.href); show() }
      onpopstate = () => { document.title = 'back' }</script>`,
    ),
    does: [
      [press('Rooms'), '/app-with-history/rooms'],
      [`agent-browser back; ${TITLE}`, 'back'],
      ['agent-browser get url', '/app-with-history'],
    ],
  },
  {
    name: 'app-with-hash',
    page: titled('app-with-hash', '<a href="#/rooms">Rooms</a><script>onhashchange = () => { document.title = location.hash }</script>'),
    does: [[press('Rooms'), '#/rooms']],
  },
  {
    name: 'app-that-renames',
    page: titled('app-that-renames', `<script>history.replaceState(0, '', '/app-that-renames/home')</script>`),
    does: [['agent-browser get url', '/app-that-renames/home']],
  },
  {
    name: 'late-list',
    page: site({
      '': titled(
        'late-list',
        '<div></div><script>fetch("/late-list/data").then((answer) => answer.text()).then((text) => { document.querySelector("div").innerHTML = text })</script>',
      ),
      '/data': ({ response }) => void setTimeout(() => response.end(button()), 400),
    }),
    does: [[`agent-browser wait button; ${press('Go')}`, 'done']],
  },
  {
    name: 'service-worker',
    page: site({
      '': titled(
        'service-worker',
        `<output></output><script>navigator.serviceWorker.register('/service-worker/x.js', { scope: '/service-worker/' }).then(({ installing }) => { installing.onstatechange = () => { document.querySelector('output').textContent = 'Ready' } })</script>`,
      ),
      '/x.js': ({ response }) => response.writeHead(200, { 'content-type': 'text/javascript' }).end('onactivate = () => clients.claim()'),
    }),
    does: [['agent-browser wait --text Ready; agent-browser get text output', 'Ready']],
  },
  {
    name: 'worker',
    page: titled(
      'worker',
      `<output></output><script>new Worker(URL.createObjectURL(new Blob(['postMessage("Counted")']))).onmessage = ({ data }) => { document.querySelector('output').textContent = data }</script>`,
    ),
    does: [['agent-browser wait --text Counted; agent-browser get text output', 'Counted']],
  },

  // Long pages
  {
    name: 'endless-scroll',
    page: titled(
      'endless-scroll',
      `<div id="list"></div><script>
      const more = () => { for (let index = 0; index < 20; index++) list.insertAdjacentHTML('beforeend', '<p style="height:80px">Row ' + (list.children.length + 1) + '</p>') }
      more()
      addEventListener('scroll', () => { if (scrollY + innerHeight > document.body.scrollHeight - 100) more() })</script>`,
    ),
    does: [
      [
        'for turn in 1 2 3 4; do agent-browser scroll down 5000 > /dev/null; done; agent-browser wait --text "Row 61" > /dev/null; agent-browser get count p | grep -c "[6-9][0-9]\\|1[0-9][0-9]"',
        '1',
      ],
    ],
  },
  {
    name: 'lazy-pictures',
    page: titled(
      'lazy-pictures',
      '<div style="height:6000px"></div><img loading="lazy" id="last" alt="Last" src="data:image/gif;base64,R0lGODlhAQABAAAAACH5BAEKAAEALAAAAAABAAEAAAICTAEAOw==" onload="document.title = \'seen\'">',
    ),
    does: [[`agent-browser scrollintoview '#last' > /dev/null; sleep 0.3; ${TITLE}`, 'seen']],
  },
  {
    name: 'ten-thousand-links',
    page: titled(
      'ten-thousand-links',
      Array.from({ length: 10_000 }, (_, index) => `<a href="#${index}">Link ${index}</a> `).join('') + button(),
    ),
    does: [[`agent-browser find role button click --name Go > /dev/null; ${TITLE}`, 'done']],
  },
  {
    name: 'far-down',
    page: titled('far-down', `<div style="height:5000px"></div>${button()}<div style="height:5000px"></div>`),
    does: [[press('Go'), 'done']],
  },
  {
    name: 'scrolled-box',
    page: titled('scrolled-box', `<div style="height:100px;overflow:auto"><div style="height:3000px"></div>${button()}</div>`),
    does: [[press('Go'), 'done']],
  },

  // Files
  {
    name: 'file-input',
    page: titled('file-input', '<input type="file" onchange="document.title = this.files[0].name">'),
    does: [[`agent-browser upload input bill.txt > /dev/null; ${TITLE}`, 'bill.txt']],
  },
  {
    name: 'hidden-file-inputs',
    page: titled(
      'hidden-file-inputs',
      `<label>Choose<input type="file" multiple hidden onchange="Promise.all([...this.files].map((file) => file.text())).then((texts) => { document.title = texts.join('+') })"></label>`,
    ),
    does: [[`agent-browser upload input bill.txt other.txt > /dev/null; sleep 0.2; ${TITLE}`, 'The bill+Another']],
  },
  {
    name: 'download',
    page: site({
      '': titled('download', '<a href="/download/file">Bill</a>'),
      '/file': ({ response }) => response.writeHead(200, { 'content-disposition': 'attachment; filename="b.txt"' }).end('A download'),
    }),
    does: [
      ['agent-browser download a got.txt > /dev/null; cat got.txt', 'A download'],
      [TITLE, 'download'],
    ],
  },
  {
    name: 'made-download',
    page: titled(
      'made-download',
      `<button onclick="const link = document.createElement('a'); link.href = window.URL.createObjectURL(new Blob(['Made here'])); link.download = 'made.txt'; link.click()">Save</button>`,
    ),
    does: [['agent-browser download button made.txt > /dev/null; cat made.txt', 'Made here']],
  },
  {
    name: 'download-address',
    page: site({
      '': titled('download-address', ''),
      '/file': ({ response }) => response.writeHead(200, { 'content-disposition': 'attachment; filename="a.zip"' }).end('PK'),
    }),
    // The previous page stays.
    does: [[`agent-browser open "$(agent-browser get url)/file"; ${TITLE}`, 'download-address']],
  },

  // Windows, questions and sign-ins
  {
    name: 'pop-up',
    page: site({
      '': titled('pop-up', `<button onclick="open('/pop-up/in', 'help', 'width=300,height=200')">Help</button>`),
      '/in': titled('popped', 'Help yourself'),
    }),
    does: [
      ['press Help; sleep 0.5; agent-browser tab list | grep -c pop-up/in', '1'],
      [TITLE, 'pop-up'],
    ],
  },
  {
    name: 'new-tab-link',
    page: titled('new-tab-link', '<a href="/plain" target="_blank" rel="noopener">Terms</a>'),
    does: [
      ['press Terms; sleep 0.5; agent-browser tab list | grep -c plain', '1'],
      [TITLE, 'new-tab-link'],
    ],
  },
  {
    name: 'alert',
    page: titled('alert', `${button()}<script>addEventListener('load', () => setTimeout(() => alert('Cookies!')))</script>`),
    does: [[press('Go'), 'done']],
  },
  {
    name: 'confirm',
    page: titled('confirm', `<button onclick="document.title = confirm('Sure?') ? 'yes' : 'no'">Delete</button>`),
    does: [['press Delete; agent-browser dialog accept > /dev/null; agent-browser get title', 'yes']],
  },
  {
    name: 'prompt',
    page: titled('prompt', `<button onclick="document.title = prompt('Name?')">Name</button>`),
    does: [['press Name; agent-browser dialog accept Ada > /dev/null; agent-browser get title', 'Ada']],
  },
  {
    name: 'stay-here',
    page: titled('stay-here', `<input><script>onbeforeunload = (event) => { event.preventDefault(); return 'Stay' }</script>`),
    does: [['agent-browser fill input x > /dev/null; agent-browser click input > /dev/null', '']],
  },
  {
    name: 'sign-in',
    // One function plays three parts: the form, the address it posts to and the page behind it.
    // The agent fills in the form, is redirected with a cookie and must end at the title Welcome.
    page: ({ request, response, rest }) => {
      // Status 303 makes the browser follow with a GET, which brings it back to /sign-in, now with
      // the cookie. Nothing reads the posted fields, so any name and word will do. HttpOnly hides
      // the cookie from scripts in the page, so only the browser's own handling can carry it.
      if (rest === '/in') return void response.writeHead(303, { location: '/sign-in', 'set-cookie': 'who=ada; HttpOnly; Path=/' }).end()
      // Undefined if the request has no cookies at all, which counts as not signed in.
      const isIn = request.headers.cookie?.includes('who=ada')
      // The first visit must get the form, because its title equals the shape's name and that is
      // what the benchmark expects after opening. A browser that still held the cookie would be
      // shown Welcome at once.
      response.end(
        isIn
          ? titled('Welcome', 'Your rooms')
          : titled(
              'sign-in',
              '<form method="post" action="/sign-in/in"><input name="user"><input name="word" type="password"><button>Sign in</button></form>',
            ),
      )
    },
    does: [
      [
        `agent-browser fill '[name=user]' ada > /dev/null; agent-browser fill '[name=word]' x > /dev/null; press Sign; agent-browser wait --text 'Your rooms' > /dev/null; ${TITLE}`,
        'Welcome',
      ],
    ],
  },

  // Controls
  {
    name: 'select',
    page: titled('select', '<select onchange="document.title = this.value"><option>One</option><option>Two</option></select>'),
    does: [[`agent-browser select select Two > /dev/null; ${TITLE}`, 'Two']],
  },
  {
    name: 'own-list',
    page: titled(
      'own-list',
      `<div role="combobox" tabindex="0" aria-expanded="false" aria-label="Size" onclick="list.hidden = false">Size</div><div id="list" role="listbox" hidden><div role="option" onclick="document.title = 'Large'">Large</div></div>`,
    ),
    does: [[`press Size; ${press('Large')}`, 'Large']],
  },
  {
    name: 'editor',
    page: titled(
      'editor',
      '<div contenteditable="true" role="textbox" aria-label="Letter" oninput="document.title = this.textContent"></div>',
    ),
    does: [
      [`agent-browser click '[contenteditable]' > /dev/null; agent-browser keyboard type 'Dear Ada' > /dev/null; ${TITLE}`, 'Dear Ada'],
    ],
  },
  {
    name: 'covered',
    page: titled(
      'covered',
      `${button()}<div id="banner" style="position:fixed;inset:0;background:#fffc"><button onclick="banner.remove()">Accept</button></div>`,
    ),
    does: [[`press Accept; ${press('Go')}`, 'done']],
  },
  {
    name: 'dialog',
    page: titled(
      'dialog',
      `<dialog id="ask"><form method="dialog"><button onclick="document.title = 'agreed'">Agree</button></form></dialog><script>ask.showModal()</script>`,
    ),
    does: [[press('Agree'), 'agreed']],
  },
  {
    name: 'hover-menu',
    page: titled(
      'hover-menu',
      `<style>ul{display:none}nav:hover ul{display:block}</style><nav>Menu<ul><li><button onclick="document.title = 'chosen'">Rooms</button></li></ul></nav>`,
    ),
    does: [[`agent-browser hover nav > /dev/null; ${press('Rooms')}`, 'chosen']],
  },
  {
    name: 'drag',
    page: titled(
      'drag',
      `<div id="a" draggable="true" style="width:80px;height:40px;background:red">Card</div><div id="b" style="margin-top:50px;width:200px;height:100px;background:#ccc" ondragover="event.preventDefault()" ondrop="document.title = 'dropped'">Here</div>`,
    ),
    does: [[`agent-browser drag '#a' '#b' > /dev/null; ${TITLE}`, 'dropped']],
  },
  {
    name: 'moving',
    page: titled('moving', `<style>@keyframes in { from { transform: translateX(300px) } }button{animation:in .4s}</style>${button()}`),
    does: [[press('Go'), 'done']],
  },

  // Strict and odd pages
  {
    name: 'strict-policy',
    // The policy loads nothing, and its sandbox doesn't allow scripts, so the page can run none of
    // its own. That is why it has no button: its onclick would do nothing. The agent must fill in
    // the field and read the value back without help from the page.
    page: ({ response }) =>
      response
        .writeHead(200, { 'content-security-policy': "default-src 'none'; require-trusted-types-for 'script'; sandbox allow-forms" })
        .end(titled('strict-policy', '<label>Name <input></label>')),
    does: [['agent-browser fill input Ada > /dev/null; agent-browser get value input', 'Ada']],
  },
  {
    name: 'isolated',
    // Together these headers isolate the page from other origins. On the way here from a page
    // without them, the browser switches to a new browsing context group, and the agent's commands
    // must still reach the page after that switch.
    page: ({ response }) =>
      response
        .writeHead(200, { 'cross-origin-opener-policy': 'same-origin', 'cross-origin-embedder-policy': 'require-corp' })
        .end(titled('isolated', button())),
    does: [[press('Go'), 'done']],
  },
  {
    name: 'old-libraries',
    page: titled(
      'old-libraries',
      `<script>Array.prototype.toJSON = function () { return 'no' }; Object.prototype.each = () => {}; window.JSON = { parse() {}, stringify() {} }; window.Promise = function () {}; window.Map = undefined</script>${button()}`,
    ),
    does: [[press('Go'), 'done']],
  },
  {
    name: 'no-console',
    page: titled(
      'no-console',
      `<script>console.log = console.debug = () => { throw new Error('No') }; onkeydown = oncontextmenu = (event) => event.preventDefault()</script>${button()}`,
    ),
    does: [[press('Go'), 'done']],
  },
  {
    name: 'debugger',
    page: titled('debugger', `<script>setInterval(() => { debugger }, 50)</script>${button()}`),
    does: [[press('Go'), 'done']],
  },
  {
    name: 'canvas',
    page: titled(
      'canvas',
      `<canvas width="300" height="200" onclick="document.title = event.offsetX + ',' + event.offsetY"></canvas><style>body{margin:0}</style>`,
    ),
    does: [
      [
        `agent-browser mouse move 40 30 > /dev/null; agent-browser mouse down > /dev/null; agent-browser mouse up > /dev/null; ${TITLE}`,
        '40,30',
      ],
    ],
  },
]
