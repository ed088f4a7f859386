// Publishers and their tokens. The database holds only a token's digest.
import { createHash, randomBytes, randomUUID } from 'node:crypto';
import { type MarketPublisher, USERNAME_RE } from '../../../contracts/marketplace/records.ts';
import type { Database } from './database.ts';
import { ApiError } from './errors.ts';

interface Account {
  publisher_id: string;
  username: string;
  display_name: string;
  email: string | null;
  phone: string | null;
  email_changed_at: number | null;
}

const DAY_MS = 24 * 3600_000;
const TOKEN_LIFETIME_MS = 90 * DAY_MS;
/** Users, and the page, recognize the presets by this name, so no publisher may appear under it. */
const SEED_USERNAME = 'KivoStrell';

export class Accounts {
  readonly #db: Database;

  constructor(db: Database) {
    this.#db = db;
  }

  find(column: 'publisher_id' | 'username' | 'email' | 'phone', value: string) {
    return this.#db.get<Account>(`SELECT * FROM publishers WHERE ${column} = ?`, value);
  }

  /** Why the name cannot be had, if so. */
  checkUsername(username: string): 'invalid' | 'taken' | undefined {
    if (!USERNAME_RE.test(username)) return 'invalid';
    return isSeedName(username) || this.find('username', username) ? 'taken' : undefined;
  }

  create(username: string | undefined, contact: { email?: string; phone?: string }): Account {
    if (!username) {
      throw new ApiError(400, 'E_USERNAME_REQUIRED', 'Choose a user name for your new account.');
    }
    this.#requireFree(username);
    return this.#insert(username, contact);
  }

  /** Publishes the presets. It has no address or phone, so nobody can sign in to it. */
  getSeedAccount(): Account {
    const account = this.find('username', SEED_USERNAME) ?? this.#insert(SEED_USERNAME, {});
    if (account.email || account.phone) {
      throw new Error(`Cannot seed: a publisher has taken the name ${SEED_USERNAME}`);
    }
    return account;
  }

  updateProfile(account: Account, profile: { display_name?: string; username?: string }): Account {
    const username = profile.username || account.username;
    if (username.toLowerCase() !== account.username.toLowerCase()) this.#requireFree(username);
    const display_name = (profile.display_name ?? account.display_name) || username;
    if (isSeedName(display_name)) {
      throw new ApiError(409, 'E_NAME_RESERVED', 'This display name is reserved.');
    }
    return this.#save({ ...account, username, display_name });
  }

  /**
   * Returns the account that has the address afterwards. An account with only a phone is merged into
   * the address's older account.
   */
  bindEmail(account: Account, email: string): Account {
    const older = this.find('email', email);
    if (older?.publisher_id === account.publisher_id) return account;
    if (!older) {
      if (!canRebind(account)) {
        throw new ApiError(429, 'E_REBIND_LIMIT', 'The address can be changed once a day.');
      }
      return this.#save({ ...account, email, email_changed_at: Date.now() });
    }
    if (account.email || older.phone) {
      throw new ApiError(409, 'E_EMAIL_TAKEN', 'This address belongs to another account.');
    }
    if (this.#hasPublished(account) && this.#hasPublished(older)) {
      const message = 'Both accounts have published apps, so they cannot be merged.';
      throw new ApiError(409, 'E_ACCOUNT_MERGE_CONFLICT', message);
    }
    return this.#db.transaction(() => {
      const [to, from] = [older.publisher_id, account.publisher_id];
      this.#db.run('UPDATE families SET created_by = ? WHERE created_by = ?', to, from);
      this.#db.run('UPDATE variants SET author_id = ? WHERE author_id = ?', to, from);
      this.#db.run('DELETE FROM tokens WHERE publisher_id = ?', from);
      this.#db.run('DELETE FROM publishers WHERE publisher_id = ?', from);
      return this.#save({ ...older, phone: account.phone });
    });
  }

  issueToken({ publisher_id }: Account): string {
    const token = randomBytes(32).toString('base64url');
    const expires_at = Date.now() + TOKEN_LIFETIME_MS;
    this.#db.run('DELETE FROM tokens WHERE expires_at < ?', Date.now());
    this.#db.insert('tokens', { token_hash: digestOf(token), publisher_id, expires_at });
    return token;
  }

  /** The account of an `Authorization` header. */
  authenticate(header: string | undefined): Account {
    const [, token] = /^Bearer (\S+)$/.exec(header ?? '') ?? [];
    if (!token) throw new ApiError(401, 'E_UNAUTHORIZED', 'Sign in to the marketplace first.');
    const account = this.#db.get<Account>(
      `SELECT publishers.* FROM tokens JOIN publishers USING (publisher_id)
       WHERE token_hash = ? AND expires_at > ?`,
      digestOf(token),
      Date.now(),
    );
    if (account) return account;
    const message = 'Your marketplace sign-in has expired. Sign in again.';
    throw new ApiError(401, 'E_UNAUTHORIZED', message);
  }

  #requireFree(username: string): void {
    const problem = this.checkUsername(username);
    if (problem === 'taken')
      throw new ApiError(409, 'E_USERNAME_TAKEN', 'This user name is taken.');
    if (problem === 'invalid') {
      const message = 'A user name has 2 to 32 letters, digits, underscores or hyphens.';
      throw new ApiError(400, 'E_USERNAME_INVALID', message);
    }
  }

  #hasPublished({ publisher_id }: Account): boolean {
    return Boolean(this.#db.get('SELECT 1 FROM variants WHERE author_id = ?', publisher_id));
  }

  #insert(username: string, contact: { email?: string; phone?: string }): Account {
    const account = {
      publisher_id: randomUUID(),
      username,
      display_name: username,
      email: contact.email ?? null,
      phone: contact.phone ?? null,
      email_changed_at: null,
    };
    this.#db.insert('publishers', account);
    return account;
  }

  #save(account: Account): Account {
    const { username, display_name, email, phone, email_changed_at, publisher_id } = account;
    this.#db.run(
      `UPDATE publishers SET username = ?, display_name = ?, email = ?, phone = ?,
       email_changed_at = ? WHERE publisher_id = ?`,
      ...[username, display_name, email, phone, email_changed_at, publisher_id],
    );
    return account;
  }
}

export const canRebind = (account: Account) =>
  Date.now() - (account.email_changed_at ?? 0) > DAY_MS;

export function toPublisher(account: Account): MarketPublisher {
  const { publisher_id, username, display_name, email, phone } = account;
  const phone_masked = phone ? `${phone.slice(0, -8)}****${phone.slice(-4)}` : undefined;
  return { publisher_id, username, display_name, email, phone_masked };
}

const isSeedName = (name: string) => name.toLowerCase() === SEED_USERNAME.toLowerCase();
const digestOf = (token: string) => createHash('sha256').update(token).digest('hex');
