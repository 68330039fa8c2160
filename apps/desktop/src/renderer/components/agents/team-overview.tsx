/*
 * Renders the read-only parts of a team: warnings about missing agents, the member list, the
 * handoffs, and the analysis of how closely the agents at both ends of a handoff are related. The
 * components hold no state and load nothing; they only format the members and handoffs passed to
 * them. Scores, bands, shared items and risk flags arrive ready-made on each handoff. The detailed
 * list and the summary read the same handoffs, so their figures agree when both get the same
 * array.
 */
import { cn } from '@zorva-agent/ui/lib/cn.ts';
import { ArrowRight } from 'lucide-react';
import type { ReactNode } from 'react';
import { Card, Note, Rows, Section, Slug } from './parts.tsx';
import type { Band } from './team-analysis.ts';
import type { Handoff, Member } from './use-team.ts';

// The sections of the team page that cannot be edited.

const BAND_COLOURS: Record<Band, string> = {
  high: 'bg-success/10 text-success-text',
  medium: 'bg-info/10 text-info-text',
  low: 'bg-destructive/10 text-destructive-text',
};

/**
 * A small card with one value under its label. Digits have equal widths, so a changing number does
 * not shift the layout.
 */
export function Figure({ label, children }: { label: string; children: ReactNode }) {
  return (
    <Card className="px-4 py-3">
      <Note>{label}</Note>
      <p className="text-lg font-semibold tabular-nums">{children}</p>
    </Card>
  );
}

/**
 * Goes by isMissing, which useTeam sets when the workspace's agent list lacks the slug. An agent
 * that is listed but could not be read is therefore not reported here. Renders nothing if no
 * member is missing.
 */
export function MissingMembers({ members }: { members: Member[] }) {
  const missing = members.filter(({ isMissing }) => isMissing);
  if (missing.length === 0) return null;
  return (
    <div role="note" className="flex flex-col gap-1 rounded-xl bg-info/10 p-4 text-xs text-info-text">
      <h2 className="text-sm font-semibold">存在しないエージェント参照があります</h2>
      {missing.map(({ id, slug }) => (
        <p key={id}>{slug} は現在のワークスペースに存在しません</p>
      ))}
    </div>
  );
}

/**
 * The number beside a member is its array index plus one. It matches the left-to-right order in
 * the flow diagram when both get the same members. Missing agents stay in the list, with their
 * slug as the name, so the numbering has no holes.
 */
export function MemberList({ members }: { members: Member[] }) {
  return (
    <Section title="チーム構成">
      <Rows>
        {members.map(({ id, name, slug, role }, at) => (
          <li key={id} className="flex items-center gap-3 px-4 py-3 text-sm">
            <span className="grid size-6 shrink-0 place-items-center rounded-full bg-foreground/5 text-xs">
              {at + 1}
            </span>
            <span className="flex min-w-0 grow flex-col">
              <span className="truncate font-medium">{name}</span>
              <Slug>{slug}</Slug>
            </span>
            <span className="shrink-0 text-xs text-accent-text">{role}</span>
          </li>
        ))}
      </Rows>
    </Section>
  );
}

/**
 * An empty list shows a note in place of the rows. For a single handoff, an empty label is shown
 * as 未設定, while an empty payload drops its part of the line altogether.
 */
export function HandoffList({ handoffs }: { handoffs: Handoff[] }) {
  return (
    <Section title="データ受け渡しフロー">
      {handoffs.length === 0 ? (
        <Note className="px-1">受け渡し経路はまだ定義されていません。</Note>
      ) : (
        <Rows>
          {handoffs.map(({ id, fromName, toName, label, payload }) => (
            <li key={id} className="px-4 py-3">
              <p className="flex items-center gap-2 text-sm font-medium">
                <span className="max-w-max flex-1 truncate">{fromName}</span>
                <ArrowRight className="size-3.5 shrink-0 text-muted-foreground" />
                <span className="max-w-max flex-1 truncate">{toName}</span>
              </p>
              <Note>
                種別: {label || '未設定'}
                {payload && ` · 受け渡し: ${payload}`}
              </Note>
            </li>
          ))}
        </Rows>
      )}
    </Section>
  );
}

/**
 * Shows one card per handoff. The band only picks the badge's colour; the number in it is the
 * score as received. A handoff whose agent is missing still gets a card, because useTeam computes
 * a relationship for it too. The heading stays when there are no handoffs, with a note below it.
 */
export function RelationshipList({ handoffs }: { handoffs: Handoff[] }) {
  return (
    <Section title="関連性分析（エッジ単位）">
      {handoffs.length === 0 && <Note className="px-1">分析対象の受け渡し経路がありません。</Note>}
      {handoffs.map(({ id, fromName, toName, score, band, sharedSkills, sharedSources, handoffRiskFlags }) => (
        <Card key={id} className="flex flex-col gap-3">
          <div className="flex flex-wrap items-center justify-between gap-2">
            <h3 className="text-sm font-medium wrap-anywhere">
              {fromName} → {toName}
            </h3>
            <span className={cn('rounded-full px-2.5 py-0.5 text-xs font-medium', BAND_COLOURS[band])}>
              関連性スコア {score}
            </span>
          </div>
          <div className="grid gap-2 @sm:grid-cols-2">
            <Shared label="共通スキル" slugs={sharedSkills} />
            <Shared label="共通ソース" slugs={sharedSources} />
          </div>
          {handoffRiskFlags.length > 0 && <Note className="text-info-text">注意: {handoffRiskFlags.join(' / ')}</Note>}
        </Card>
      ))}
    </Section>
  );
}

/**
 * Joins the slugs with commas. An empty list joins to an empty string, which the fallback turns
 * into なし, so the box is never blank.
 */
function Shared({ label, slugs }: { label: string; slugs: string[] }) {
  return (
    <div className="rounded-lg bg-foreground/3 px-3 py-2">
      <Note>{label}</Note>
      <p className="text-sm wrap-anywhere">{slugs.join(', ') || 'なし'}</p>
    </div>
  );
}

/**
 * The first three figures count handoffs by band, and the fourth counts single flags, not flagged
 * handoffs. Three handoffs with 2, 0 and 1 flags give 3, so this figure can exceed the number of
 * handoffs.
 */
export function RelationshipSummary({ handoffs }: { handoffs: Handoff[] }) {
  // Scans the whole list once per band. Bands of high, high and low give 2, 0 and 1.
  const count = (band: Band) => handoffs.filter((handoff) => handoff.band === band).length;
  return (
    <Section title="俯瞰サマリー">
      <div className="grid grid-cols-2 gap-2.5 @lg:grid-cols-4">
        <Figure label="高関連エッジ">{count('high')}</Figure>
        <Figure label="中関連エッジ">{count('medium')}</Figure>
        <Figure label="低関連エッジ">{count('low')}</Figure>
        <Figure label="注意フラグ">{handoffs.flatMap(({ handoffRiskFlags }) => handoffRiskFlags).length}</Figure>
      </div>
      <div className="px-1">
        <Note>関連性スコアは、共通スキルを強め（×2）、共通ソースを補助的に評価した暫定指標です。</Note>
        <Note>
          実運用では、ここに実行成功率・平均処理時間・再試行率を重ねるとオーケストレーション品質が見えるようになります。
        </Note>
      </div>
    </Section>
  );
}
