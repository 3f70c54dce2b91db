/*
 * Registers the routes by which devices publish public keys, others claim them, a numbered log of
 * key changes is read with hash proofs, and each person keeps one encrypted backup. Publishing and
 * revoking write the device row and its log line in one transaction, so the two stay in step.
 * Heads and proofs are computed anew from the stored log lines at each request. The faults in
 * `core` change only what is answered, not what is stored. A second area puts one example device
 * into workspaces that aren't small.
 */
import { generateKeyPairSync, randomBytes, sign, type KeyObject } from 'node:crypto'
import { Refusal } from '../core/answers.ts'
import type { Area, Core } from '../core/core.ts'
import { optionalText, readBody, text, whole, type Body } from '../core/request.ts'
import { consistencyProof, createLogSigner, inclusionPath, leafHash, rootHash, type LogEntry } from './keyLog.ts'

const BASE = '/api/team-chat/keys'
/**
 * Upper bound for one page of the log. A larger `limit` is cut down to it, not refused.
 */
const MOST_ENTRIES = 1000
/** What a swapped key is replaced by: well formed, and nobody's. */
const FALSE_KEY = Buffer.alloc(32, 9).toString('base64')

/**
 * A row of `devices`. `signed_prekey` is JSON text with id, key and signature, and has to be
 * parsed before it is handed out.
 */
type Device = {
  device_id: string
  email: string
  device_name: string
  platform: string
  identity_key: string
  signing_key: string
  signed_prekey: string
  created_at: string
}

/** The public keys of everybody's devices, the log of their changes, and each person's encrypted backup. */
export const keysArea: Area = {
  tables: `
    CREATE TABLE IF NOT EXISTS devices (
      device_id TEXT PRIMARY KEY, email TEXT NOT NULL, device_name TEXT NOT NULL, platform TEXT NOT NULL,
      identity_key TEXT NOT NULL, signing_key TEXT NOT NULL, signed_prekey TEXT NOT NULL, created_at TEXT NOT NULL,
      revoked INTEGER NOT NULL DEFAULT 0
    );
    CREATE TABLE IF NOT EXISTS prekeys (
      device_id TEXT NOT NULL, key TEXT NOT NULL, id INTEGER NOT NULL, claimed INTEGER NOT NULL DEFAULT 0,
      PRIMARY KEY (device_id, key)
    ) WITHOUT ROWID;
    CREATE TABLE IF NOT EXISTS key_log (
      seq INTEGER PRIMARY KEY, email TEXT NOT NULL, device_id TEXT NOT NULL, action TEXT NOT NULL,
      identity_key TEXT NOT NULL, signing_key TEXT NOT NULL, at TEXT NOT NULL
    );
    CREATE TABLE IF NOT EXISTS key_backups (
      email TEXT PRIMARY KEY, version INTEGER NOT NULL, device_id TEXT NOT NULL, kdf TEXT NOT NULL,
      ciphertext TEXT NOT NULL, updated_at TEXT NOT NULL
    );`,

  routes(app, core) {
    const { db, clock } = core
    const log = createLog(core)
    const signer = createLogSigner()

    // The asked address is lowercased before the comparison, so it finds rows whose stored address
    // is lowercase. Revoked devices are left out, and the oldest comes first.
    const devicesOf = (email: string) =>
      db.all<Device>('SELECT * FROM devices WHERE email = ? AND revoked = 0 ORDER BY created_at', email.toLowerCase())
    // Searches only the person's own unrevoked devices, so an id that belongs to somebody else
    // gets the same 404 as an unknown one.
    const ownDevice = (me: string, id: string) => {
      const device = devicesOf(me).find(known => known.device_id === id)
      if (!device) throw new Refusal(404, 'Enheten finnes ikke.')
      return device
    }
    /** Keys that were handed out once are never offered again, however often the client sends them. */
    const addPrekeys = (deviceId: string, keys: { id: number; key: string }[]) => {
      for (const { id, key } of keys) {
        // Device and key are the primary key together. A claimed row that is still there makes the
        // insert a no-op, and so does a key that stands twice in the list.
        db.run('INSERT OR IGNORE INTO prekeys (device_id, key, id) VALUES (?, ?, ?)', deviceId, key, id)
      }
      // Counts what can still be claimed, not what was sent: three fresh keys on top of two
      // unclaimed ones give 5, but only 4 if one of the three was claimed before.
      return db.get<{ count: number }>(
        'SELECT count(*) AS count FROM prekeys WHERE device_id = ? AND claimed = 0',
        deviceId,
      )!.count
    }
    // A swap that names no device hits all devices of its address, and one that names no place
    // works in both the directory and the bundles. The log still gets the stored key, so a swapped
    // answer disagrees with it.
    const shownKey = (device: Device, place: 'directory' | 'bundles') =>
      core.faults.swaps.some(
        swap =>
          swap.email === device.email &&
          (swap.deviceId ?? device.device_id) === device.device_id &&
          (swap.where ?? place) === place,
      )
        ? FALSE_KEY
        : device.identity_key

    app.post(`${BASE}/devices`, async c => {
      const body = await readBody(c)
      const id = text(body.device_id)
      const identityKey = keyText(body.identity_key)
      const signingKey = keyText(body.signing_key)
      const signed = body.signed_prekey as Body | undefined
      const signedPrekey = { id: whole(signed?.id), key: keyText(signed?.key), signature: text(signed?.signature) }
      const prekeys = readPrekeys(body)
      // 24 lowercase hex digits are 12 bytes, the same form that the example device gets below.
      if (!/^[0-9a-f]{24}$/.test(id) || signedPrekey.id === undefined) throw new Refusal(400, 'Ugyldig enhet.')
      // Read without regard to `revoked`, since a revoked id still belongs to its owner and may
      // come back. It must also happen before the upsert, because the comparison further down
      // needs the old keys.
      const known = db.get<Device & { revoked: number }>('SELECT * FROM devices WHERE device_id = ?', id)
      if (known && known.email !== c.var.me) throw new Refusal(409, 'Enheten tilhører en annen.')

      const count = db.transaction(() => {
        // On conflict the address and `created_at` keep their first values, so a device holds its
        // place in the list when it publishes again. A revoked one becomes active.
        db.run(
          `INSERT INTO devices (device_id, email, device_name, platform, identity_key, signing_key, signed_prekey,
             created_at) VALUES (?, ?, ?, ?, ?, ?, ?, ?)
           ON CONFLICT DO UPDATE SET device_name = excluded.device_name, platform = excluded.platform, revoked = 0,
             identity_key = excluded.identity_key, signing_key = excluded.signing_key,
             signed_prekey = excluded.signed_prekey`,
          id,
          c.var.me,
          text(body.device_name),
          text(body.platform),
          identityKey,
          signingKey,
          JSON.stringify(signedPrekey),
          clock.iso(),
        )
        // The new list replaces the unclaimed keys. Claimed rows stay, as they are what lets
        // `addPrekeys` recognise a used key. Done after the adding, this would delete the new keys
        // too.
        db.run('DELETE FROM prekeys WHERE device_id = ? AND claimed = 0', id)
        // Every start publishes again; only what is new belongs in the log.
        const same = known && !known.revoked && known.identity_key === identityKey && known.signing_key === signingKey
        // A first publication, a return after revocation and a change of identity or signing key
        // each give a line. A new device name or signed prekey alone gives none.
        if (!same) log.append('publish', c.var.me, id, identityKey, signingKey)
        return addPrekeys(id, prekeys)
      })
      return c.json({ device: { device_id: id, prekey_count: count } })
    })

    // Without `email` the caller gets their own devices.
    app.get(`${BASE}/devices`, c =>
      c.json({
        devices: devicesOf(c.req.query('email') ?? c.var.me).map(device => ({
          device_id: device.device_id,
          identity_key: shownKey(device, 'directory'),
          device_name: device.device_name,
          platform: device.platform,
          created_at: device.created_at,
        })),
      }),
    )

    app.delete(`${BASE}/devices/:id`, c => {
      const device = ownDevice(c.var.me, c.req.param('id'))
      // The row is marked and not deleted, so the id stays bound to its owner and a later
      // publication can see that it was revoked. The log line repeats the keys the device had at
      // that moment.
      db.transaction(() => {
        db.run('UPDATE devices SET revoked = 1 WHERE device_id = ?', device.device_id)
        db.run('DELETE FROM prekeys WHERE device_id = ? AND claimed = 0', device.device_id)
        log.append('revoke', c.var.me, device.device_id, device.identity_key, device.signing_key)
      })
      return c.json({ revoked: true })
    })

    app.post(`${BASE}/devices/:id/prekeys`, async c => {
      const device = ownDevice(c.var.me, c.req.param('id'))
      const prekeys = readPrekeys(await readBody(c))
      // Adds to the supply without clearing it, unlike a publication of the device.
      return c.json({ prekey_count: db.transaction(() => addPrekeys(device.device_id, prekeys)) })
    })

    app.post(`${BASE}/claim`, async c => {
      const email = text((await readBody(c)).email)
      // Choosing a one-time key and marking it as claimed belong in one transaction, so that the
      // same key isn't handed to two callers. An address without devices gives an empty list.
      const bundles = db.transaction(() =>
        devicesOf(email).map(device => {
          // The lowest id goes first. When the supply is used up, the device still gets its
          // bundle, just without a one-time key.
          const prekey = db.get<{ id: number; key: string }>(
            'SELECT id, key FROM prekeys WHERE device_id = ? AND claimed = 0 ORDER BY id LIMIT 1',
            device.device_id,
          )
          if (prekey) {
            db.run('UPDATE prekeys SET claimed = 1 WHERE device_id = ? AND key = ?', device.device_id, prekey.key)
          }
          return {
            device_id: device.device_id,
            identity_key: shownKey(device, 'bundles'),
            signing_key: device.signing_key,
            signed_prekey: JSON.parse(device.signed_prekey) as object,
            one_time_prekey: prekey,
          }
        }),
      )
      return c.json({ bundles })
    })

    app.get(`${BASE}/log/head`, c => {
      const leaves = log.leaves()
      const root = rootHash(leaves).toString('hex')
      // The signature covers size and root together, so a root can't be passed off as that of a
      // tree of another length.
      const signature = signer.sign(leaves.length, root)
      return c.json({ head: { tree_size: leaves.length, root_hash: root, signature } })
    })

    app.get(`${BASE}/log/entries`, c => {
      // `after` is used as a position in the list. That fits `seq`, which starts at 1 and rises by
      // one: `after=200` skips 200 lines and begins with seq 201.
      const after = whole(c.req.query('after')) ?? 0
      const limit = Math.min(whole(c.req.query('limit')) ?? 200, MOST_ENTRIES)
      return c.json({ entries: log.entries().slice(after, after + limit) })
    })

    app.get(`${BASE}/log/inclusion`, c => {
      const leaves = log.leaves()
      // Seq 1 is leaf 0. Without a readable `seq` the index becomes -1, where no leaf lies, so the
      // answer is 404.
      const index = (whole(c.req.query('seq')) ?? 0) - 1
      if (!leaves[index]) throw new Refusal(404, 'Loggen har ingen slik linje.')
      return c.json({
        inclusion: {
          index,
          tree_size: leaves.length,
          audit_path: inclusionPath(index, leaves).map(hash => hash.toString('hex')),
          root_hash: rootHash(leaves).toString('hex'),
        },
      })
    })

    app.get(`${BASE}/log/consistency`, c => {
      const all = log.leaves()
      const from = whole(c.req.query('from')) ?? 0
      // Without `to` the proof runs to the newest line. Both sizes count lines from the start:
      // from 4 to 10 gives the root of the first 4 leaves and a proof against the first 10. This
      // works because the log is only appended to, so its first lines are the earlier tree.
      const to = whole(c.req.query('to')) ?? all.length
      if (from > to || to > all.length) throw new Refusal(400, 'Loggen er ikke så lang.')
      return c.json({
        consistency: {
          from_root: rootHash(all.slice(0, from)).toString('hex'),
          proof: consistencyProof(from, all.slice(0, to)).map(hash => hash.toString('hex')),
        },
      })
    })

    // The ciphertext goes along only when asked for in full, so a client can look up version and
    // kdf without fetching the whole backup.
    const backupOf = (email: string, full: boolean) => {
      const row = db.get<{ version: number; device_id: string; kdf: string; ciphertext: string; updated_at: string }>(
        'SELECT * FROM key_backups WHERE email = ?',
        email,
      )
      if (!row) return { exists: false }
      const { version, updated_at, device_id, kdf, ciphertext } = row
      const about = { exists: true, version, updated_at, device_id, kdf: JSON.parse(kdf) as object }
      return full ? { ...about, ciphertext } : about
    }
    app.get(`${BASE}/backup`, c => c.json({ backup: backupOf(c.var.me, c.req.query('full') === 'true') }))

    app.put(`${BASE}/backup`, async c => {
      const body = await readBody(c)
      const ciphertext = optionalText(body.ciphertext)
      if (!ciphertext || typeof body.kdf !== 'object') throw new Refusal(400, 'Ugyldig sikkerhetskopi.')
      const current =
        db.get<{ version: number }>('SELECT version FROM key_backups WHERE email = ?', c.var.me)?.version ?? 0
      // A client that could not see the last one must not write over it.
      if (body.version !== current + 1) throw new Refusal(409, 'Det finnes en nyere sikkerhetskopi. Prøv igjen.')
      // The address is the primary key, so the new backup takes the place of the old one and
      // earlier versions aren't kept.
      db.run(
        `INSERT OR REPLACE INTO key_backups (email, version, device_id, kdf, ciphertext, updated_at)
         VALUES (?, ?, ?, ?, ?, ?)`,
        c.var.me,
        current + 1,
        text(body.device_id),
        JSON.stringify(body.kdf),
        ciphertext,
        clock.iso(),
      )
      return c.json({ backup: backupOf(c.var.me, false) })
    })
  },
}

/**
 * The phone of somebody whom the others write to in secure conversations: what is sent to nobody's device waits. Nobody
 * reads on it. Whoever has a device needs no other.
 */
export const exampleDeviceArea: Area = {
  routes() {},
  sample(core, { size, email }) {
    const owner = email('Jonas')
    const { db, clock } = core
    // The tests of a small workspace bring their own devices.
    if (size === 'small' || db.get('SELECT 1 FROM devices WHERE email = ?', owner)) return
    // The private halves live only in these variables and are gone when the function returns. That
    // is why nobody can read what is sent to this device.
    const [identity, prekey] = [generateKeyPairSync('x25519'), generateKeyPairSync('x25519')]
    const signing = generateKeyPairSync('ed25519')
    // Ed25519 does its own hashing, hence `null` for the digest. What is signed is the 32 raw
    // bytes of the prekey, not their base64 text.
    const signature = sign(null, Buffer.from(rawKey(prekey.publicKey), 'base64'), signing.privateKey).toString('base64')
    const id = randomBytes(12).toString('hex')
    // No one-time keys are added, so a claim for this device returns the signed prekey alone.
    db.run(
      `INSERT INTO devices (device_id, email, device_name, platform, identity_key, signing_key, signed_prekey, created_at)
       VALUES (?, ?, 'Jonas sin mobil', 'android', ?, ?, ?, ?)`,
      id,
      owner,
      rawKey(identity.publicKey),
      rawKey(signing.publicKey),
      JSON.stringify({ id: 1, key: rawKey(prekey.publicKey), signature }),
      clock.iso(),
    )
    // Without this line the directory would show a device that the log knows nothing of.
    createLog(core).append('publish', owner, id, rawKey(identity.publicKey), rawKey(signing.publicKey))
  },
}

/**
 * The `x` of an exported JWK is the raw public key in base64url. It is written again as ordinary
 * base64, the alphabet used for the other keys here.
 */
const rawKey = (key: KeyObject): string => Buffer.from(key.export({ format: 'jwk' }).x!, 'base64url').toString('base64')

/**
 * Holds no lines itself but reads the table at each call, so separate logs made from the same core
 * see the same lines.
 */
function createLog({ db, clock, faults }: Core) {
  const entries = () => {
    const rows = db.all<LogEntry>('SELECT * FROM key_log ORDER BY seq')
    // Changes a copy of the first line. Its leaf hash differs from then on, and with it the roots
    // built on it, while the table keeps the true key.
    if (faults.logRewritten && rows[0]) rows[0] = { ...rows[0], identity_key: FALSE_KEY }
    return rows
  }
  return {
    entries,
    // Leaves follow `seq`, and the proofs depend on that order.
    leaves: () => entries().map(leafHash),
    append(action: LogEntry['action'], email: string, deviceId: string, identityKey: string, signingKey: string) {
      // The number is found inside the insert itself. An aggregate gives one row even for an empty
      // table, so the first line gets 0 + 1 = 1.
      db.run(
        `INSERT INTO key_log (seq, email, device_id, action, identity_key, signing_key, at)
         SELECT coalesce(max(seq), 0) + 1, ?, ?, ?, ?, ?, ? FROM key_log`,
        email,
        deviceId,
        action,
        identityKey,
        signingKey,
        clock.iso(),
      )
    },
  }
}

/**
 * Checks the decoded length, 32 bytes, but returns the text as it came. Publications are compared
 * by that text, so another spelling of the same bytes counts as a changed key.
 */
function keyText(value: unknown): string {
  const key = text(value)
  if (Buffer.from(key, 'base64').length !== 32) throw new Refusal(400, 'Ugyldig nøkkel.')
  return key
}

/**
 * Anything but a list counts as no keys. One bad entry refuses the whole request, and both callers
 * read the list before they write, so nothing is half stored.
 */
function readPrekeys(body: Body): { id: number; key: string }[] {
  const list = Array.isArray(body.one_time_prekeys) ? (body.one_time_prekeys as Body[]) : []
  return list.map(entry => {
    const id = whole(entry?.id)
    if (id === undefined) throw new Refusal(400, 'Ugyldig nøkkel.')
    return { id, key: keyText(entry.key) }
  })
}
