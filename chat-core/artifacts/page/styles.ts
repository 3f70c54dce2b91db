/**
 * The styles inside every page. They are part of stored files, and pages bring markup of their own: so what an author
 * styles wins (`:where` weighs nothing), and variables have a name that nobody else takes.
 */

export const pageBaseCss = `
:root {
  color-scheme: light dark;
  --zelto-paper: #fcfcf8; --zelto-panel: #f1f2ea; --zelto-line: #dfe1d5; --zelto-ink: #152022; --zelto-muted: #5d6668;
  --zelto-link: #2b6aa3; --zelto-accent: #9e5523;
  --zelto-good: #2c663f; --zelto-good-tint: #dcebd5; --zelto-wait: #7a5200; --zelto-wait-tint: #fbe8bd;
  --zelto-bad: #a23b33; --zelto-bad-tint: #f9dcd7;
}
@media (prefers-color-scheme: dark) {
  :root {
    --zelto-paper: #111819; --zelto-panel: #1c282a; --zelto-line: #2f3b3e; --zelto-ink: #f4f5ef; --zelto-muted: #a2adab;
    --zelto-link: #7fb0e0; --zelto-accent: #ffab4d;
    --zelto-good: #8fce9f; --zelto-good-tint: #1d3627; --zelto-wait: #f2c46d; --zelto-wait-tint: #3a2d12;
    --zelto-bad: #f0a49a; --zelto-bad-tint: #43241f;
  }
}
:where(html) { -webkit-text-size-adjust: 100%; }
:where(body) {
  margin: 0; background: var(--zelto-paper); color: var(--zelto-ink);
  font: 16px/1.6 Inter, system-ui, -apple-system, "Segoe UI", Roboto, sans-serif;
}
:where(main) {
  box-sizing: border-box; max-width: 1040px; margin: 0 auto; overflow-wrap: anywhere;
  padding: clamp(24px, 6vw, 64px) clamp(16px, 5vw, 48px) clamp(40px, 8vw, 96px);
}
:where(main) :where(h1, h2, h3, h4, h5, h6) { margin: 1.6em 0 0.5em; line-height: 1.25; font-weight: 650; text-wrap: balance; }
:where(main) :where(h1) { font-size: 1.6rem; }
:where(main) :where(h2) { font-size: 1.3rem; }
:where(main) :where(h3) { font-size: 1.1rem; }
:where(main) :where(h4, h5, h6) { font-size: 1rem; }
:where(main) :where(p) { max-width: 75ch; margin: 0.7em 0; }
:where(main) :where(a) { color: var(--zelto-link); text-underline-offset: 0.15em; }
:where(main) :where(blockquote) { margin: 1em 0; padding: 0 0 0 16px; border-left: 3px solid var(--zelto-line); color: var(--zelto-muted); }
:where(main) :where(hr) { margin: 2em 0; border: 0; border-top: 1px solid var(--zelto-line); }
:where(main) :where(img, svg) { max-width: 100%; height: auto; }
/* Diagrams are drawn in black for white paper, at night too. */
:where(.eyebrow ~ svg) {
  display: block; box-sizing: border-box; margin: 24px 0; padding: 16px; border: 1px solid var(--zelto-line);
  border-radius: 12px; background: #fff; color: #152022;
}
:where(main) :where(code, pre) { font-family: ui-monospace, SFMono-Regular, Menlo, Consolas, monospace; font-size: 0.9em; }
:where(main) :where(code) { padding: 0.1em 0.35em; border-radius: 4px; background: rgba(127, 127, 110, 0.15); }
:where(main) :where(pre) {
  margin: 1em 0; padding: 14px 16px; overflow-x: auto; border-radius: 10px; background: var(--zelto-panel);
  line-height: 1.5; overflow-wrap: normal; tab-size: 2;
}
:where(main) :where(pre code) { padding: 0; background: none; font-size: inherit; }
:where(main) :where(table) { width: max-content; min-width: 100%; border-collapse: collapse; font-size: 0.95rem; }
:where(main) :where(th, td) { padding: 9px 12px; border-bottom: 1px solid var(--zelto-line); text-align: left; vertical-align: top; }
:where(main) :where(td) { max-width: 36ch; font-variant-numeric: tabular-nums; }
:where(main) :where(th) {
  color: var(--zelto-muted); font-size: 0.75rem; font-weight: 600; letter-spacing: 0.04em; text-transform: uppercase; white-space: nowrap;
}
:where(main) :where(tbody tr:hover) { background: var(--zelto-panel); }
:where(main) :where(details) { margin: 1em 0; }
:where(main) :where(summary) { width: fit-content; color: var(--zelto-muted); cursor: pointer; }
:where(main) :where(footer) { margin-top: 2.5em; color: var(--zelto-muted); font-size: 0.85rem; }
:where(main) :where(:focus-visible) { outline: 2px solid var(--zelto-accent); outline-offset: 2px; }
.eyebrow {
  color: var(--zelto-accent); font-size: 0.75rem; font-weight: 600; letter-spacing: 0.06em; line-height: 1.4; text-transform: uppercase;
}
:where(.eyebrow + h1) { margin: 0.25em 0 0.4em; font-size: clamp(1.75rem, 1.3rem + 2vw, 2.5rem); line-height: 1.15; letter-spacing: -0.015em; }
.summary { color: var(--zelto-muted); }
:where(.eyebrow + h1 + .summary) { font-size: 1.1rem; }
.meta, .links { display: flex; flex-wrap: wrap; gap: 8px; margin: 16px 0; padding: 0; list-style: none; font-size: 0.85rem; }
.meta li { padding: 3px 11px; border: 1px solid var(--zelto-line); border-radius: 16px; }
.links { gap: 6px 20px; }
.stamp { color: var(--zelto-muted); font-size: 0.85rem; }
.list { max-width: 75ch; margin: 0.7em 0; padding-left: 1.5em; }
.list li { margin: 0.3em 0; }
.scroll { margin: 1em 0; overflow-x: auto; }
.progress { height: 6px; margin: 28px 0 12px; overflow: hidden; border-radius: 999px; background: var(--zelto-line); }
.progress div { height: 100%; border-radius: inherit; background: var(--zelto-good); }
.task { display: grid; grid-template-columns: 84px minmax(0, 1fr); gap: 6px 16px; padding: 18px 0; border-top: 1px solid var(--zelto-line); }
.task:first-of-type, .change:first-of-type { margin-top: 20px; }
.task h2, .change h2 { margin: 0; font-size: 1.05rem; }
.task p, .change p { margin: 0.35em 0 0; }
.status, .state {
  align-self: start; justify-self: start; padding: 2px 10px; border-radius: 999px; background: var(--zelto-panel);
  font-size: 0.75rem; font-weight: 600; line-height: 1.6; white-space: nowrap;
}
.status.done { background: var(--zelto-good-tint); color: var(--zelto-good); }
.status.doing { background: var(--zelto-wait-tint); color: var(--zelto-wait); }
.status.blocked { background: var(--zelto-bad-tint); color: var(--zelto-bad); }
th[data-sort] { cursor: pointer; user-select: none; }
th[aria-sort] { color: var(--zelto-link); }
th[aria-sort]::after { content: " \\2191"; }
th[aria-sort="descending"]::after { content: " \\2193"; }
@media (max-width: 560px) {
  .task, .change { grid-template-columns: minmax(0, 1fr) !important; }
}
`

export const typedBodyCss = `
.toc { margin: 28px 0; padding: 14px 20px; border-radius: 12px; background: var(--zelto-panel); }
.toc ul, .toc ol { margin: 0; padding-left: 1.2em; }
.toc li { margin: 0.25em 0; }
.section { margin-top: 36px; padding-top: 28px; border-top: 1px solid var(--zelto-line); scroll-margin-top: 16px; }
.toc + .section { margin-top: 0; padding-top: 0; border-top: 0; }
.section > h2 { margin-top: 0.2em; }
.decision { margin: 14px 0; padding: 16px 20px; border-radius: 12px; background: var(--zelto-panel); }
.decision h3 { margin-top: 0; }
.decision > :last-child { margin-bottom: 0; }
`

export const archiveCss = `
.archived {
  margin: 0 0 28px; padding: 12px 16px; border: 1px solid var(--zelto-wait); border-radius: 12px;
  background: var(--zelto-wait-tint); color: var(--zelto-ink);
}
.archived .stamp { color: inherit; }
.meta .tag { border-color: transparent; background: var(--zelto-panel); }
`

export const agentsCss = `
.agents-line { color: var(--zelto-muted); font-size: 0.9rem; }
.holder { color: var(--zelto-muted); font-size: 0.9rem; }
.holder.stale { color: var(--zelto-wait); }
.zelto-activity { margin-top: 36px; padding-top: 20px; border-top: 1px solid var(--zelto-line); }
.zelto-activity h2 { margin: 0 0 8px; color: var(--zelto-muted); font-size: 0.75rem; letter-spacing: 0.06em; text-transform: uppercase; }
.trail { margin: 0; padding: 0; list-style: none; font-size: 0.9rem; }
.trail li { padding: 8px 0; border-bottom: 1px solid var(--zelto-line); }
`

/** What every tab bar needs. The chosen input decides by style rules alone what shows, so tabs work without script. */
export const tabBaseCss = `
.zelto-tab { position: absolute; width: 1px; height: 1px; margin: 0; opacity: 0; pointer-events: none; }
.zelto-tabbar {
  display: flex; justify-content: center; gap: 8px; box-sizing: border-box; max-width: 1040px; margin: 0 auto;
  padding: 16px clamp(16px, 5vw, 48px) 0; font: 500 0.9rem/1.4 Inter, system-ui, -apple-system, "Segoe UI", Roboto, sans-serif;
}
.zelto-tabbar label {
  padding: 6px 14px; border: 1px solid var(--zelto-line); border-radius: 18px; color: var(--zelto-ink); cursor: pointer;
}
.zelto-tabbar label:hover { background: var(--zelto-panel); }
`

export const changesCss = `
.count { display: inline-block; min-width: 1.6em; padding: 0 6px; border-radius: 999px; background: var(--zelto-panel); color: var(--zelto-ink); font-size: 0.75rem; text-align: center; }
.count.warn { background: var(--zelto-wait-tint); color: var(--zelto-wait); }
.verdict { color: var(--zelto-wait); font-size: 1.15rem; font-weight: 600; }
.verdict.current { color: var(--zelto-good); }
.change { display: grid; grid-template-columns: 84px minmax(0, 1fr); gap: 6px 16px; padding: 18px 0; border-top: 1px solid var(--zelto-line); }
.state.merged, .state.published { background: var(--zelto-good-tint); color: var(--zelto-good); }
.state.open, .state.pushed { background: var(--zelto-wait-tint); color: var(--zelto-wait); }
.state.closed { background: var(--zelto-bad-tint); color: var(--zelto-bad); }
.change .detail { color: var(--zelto-muted); font-size: 0.9rem; }
.doc { font-size: 0.9rem; }
.doc-updated { color: var(--zelto-good); }
.doc-pending { color: var(--zelto-wait); }
.doc-failed { color: var(--zelto-bad); }
`

/** The look of a chosen tab's label, and of one that has the focus. */
export const tabLabelCss = (id: string): string => `
#${id}:checked ~ .zelto-tabbar label[for="${id}"] { border-color: var(--zelto-ink); background: var(--zelto-ink); color: var(--zelto-paper); }
#${id}:focus-visible ~ .zelto-tabbar label[for="${id}"] { outline: 2px solid var(--zelto-accent); outline-offset: 2px; }
`

/** Leaves one panel of the page while its tab is chosen. */
export const tabPanelCss = (id: string, panel: string): string => `
#${id}:checked ~ :not(.zelto-tab):not(.zelto-tabbar):not(${panel}) { display: none; }
`
