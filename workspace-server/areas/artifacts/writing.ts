/*
 * Tells clients what they can ask for when a page is to be written, and passes their descriptions
 * on to the core's page writer. The first route lists recipes, engines and the length limit; the
 * second checks a request against the same constants, so what is offered and what is accepted stay
 * in step. The answer is either a proposal or an error with a short code.
 */
import type { App, Core } from '../../core/core.ts'
import { optionalText, readBody, text } from '../../core/request.ts'

/**
 * Both told to the client and enforced, on the brief after trimming.
 */
const MOST_CHARS = 4000

const RECIPES = [
  { id: 'plan', label: 'Plan' },
  { id: 'explanation', label: 'Forklaring' },
  { id: 'offer', label: 'Tilbud' },
]

/**
 * The first engine is the default in both routes, so the order matters and the list can't be
 * empty.
 */
const ENGINES = [
  { id: 'gran', label: 'Gran', description: 'Skriver rike sider med god tid.', model: 'gran-2', available: true },
  {
    id: 'bjork',
    label: 'Bjørk',
    description: 'Rask, for korte sider.',
    model: 'bjork-1',
    available: false,
    reason: 'Borte for vedlikehold til i kveld.',
  },
]

/** Pages made from a description. Nothing is stored here: what comes of a proposal is the person's choice. */
export function writingRoutes(app: App, core: Core) {
  const { people } = core

  // `model` is taken out of the list. It is named only in a finished proposal.
  app.get('/backend/api/zelto-artifacts/meta/ai', c =>
    c.json({
      recipes: RECIPES,
      engines: ENGINES.map(({ model: _model, ...engine }) => engine),
      efforts: [],
      default_engine: ENGINES[0]!.id,
      limits: { brief_chars: MOST_CHARS },
    }))

  app.post('/backend/api/zelto-artifacts/ai/generate', async c => {
    const company = c.req.query('client')
    if (company) people.requireCompany(c.var.me, company)
    const { brief: given, recipe, engine: wanted, existing } = await readBody(c)
    const brief = text(given).trim()
    if (!brief) return c.json({ error: 'empty' }, 400)
    if (brief.length > MOST_CHARS) return c.json({ error: 'rejected' }, 400)
    // No engine asked for means the first. An unknown one gives 503 just as an unavailable one
    // does, but without a `detail`.
    const engine = ENGINES.find(({ id }) => id === (wanted ?? ENGINES[0]!.id))
    if (!engine?.available) return c.json({ error: 'unavailable', detail: engine?.reason }, 503)
    // `existing` is left out unless it is an object; the second test is there because null is one
    // too.
    const answer = await core.pageWriter({
      brief,
      recipe: optionalText(recipe) ?? '',
      ...(typeof existing === 'object' && existing && { existing: existing as Record<string, unknown> }),
    })
    // 503 says that the writer is away, 422 that it turned this request down.
    if ('refused' in answer) {
      return c.json({ error: answer.refused, detail: answer.detail }, answer.refused === 'unavailable' ? 503 : 422)
    }
    const { corrections = [], document } = answer
    return c.json({ proposal: { document, engine: { id: engine.id, model: engine.model }, corrections } })
  })
}
