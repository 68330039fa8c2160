/**
 * Diagrams for tests that check whole pictures. They include each kind with Japanese text, and cases that are hard to
 * lay out.
 */
export const SAMPLES = {
  flowchart: `flowchart TD
    開始([注文を受け付ける]) --> 在庫{在庫はあるか？}
    在庫 -- はい --> 梱包[商品を梱包する<br>（ギフト包装を含む）]
    在庫 -. いいえ .-> 発注[(仕入れ先データベース)]
    発注-->在庫
    梱包 ==> 終了((発送))
    style 梱包 fill:#fde68a`,
  shapes: `graph LR
    a[Box] --> b(Rounded) & c([Stadium]) & d((Circle))
    b & c & d --> e{{Hexagon}} --> f[[Subroutine]] & g>Flag] & h[/A rather long trapezoid label\\]
    f <--> i(((Double)))
    g --- i
    h --> j[\\<b>Bold</b> and <i>slanted</i>/] -->|again| j`,
  groups: `flowchart TD
    利用者 --> web
    web --> sign_in_page --> db
    subgraph クラウド
      subgraph フロントエンドのとても長いグループの名前
        web[ウェブ]
      end
      subgraph バックエンド
        sign_in_page[サインイン]
        db[(保存)]
      end
    end
    db -->|通知| 利用者`,
  directions: `flowchart TD
    start --> a
    subgraph outer [Runs to the right]
      direction LR
      subgraph inner [Nested, with a long title above it]
        a --> b
      end
      b -->|next| c
    end
    subgraph other [Other]
      d --> inner
    end
    c --> done`,
  longTexts: `graph TD
    subgraph g [Nested, with a long title above it that is wider than all that it holds]
      a[Commit]
    end
    a -->|a long remark on a link, from some 3000 common members of the team| b
    b[WHAT HAPPENS WHEN A WHOLE SENTENCE OF 20,480,960 WORDS GOES INTO ONE BOX]`,
  state: `stateDiagram-v2
    [*] --> 待機
    待機 --> 処理中 : 支払い済み
    state 処理中 {
      [*] --> 梱包
      梱包 --> 発送 : 完了
      発送 --> [*]
    }
    処理中 --> 待機 : 失敗
    待機 --> 待機 : 催促
    処理中 --> [*]
    待機 : 入金を待っている`,
  sequence: `sequenceDiagram
    actor U as 利用者
    participant S as 注文<br>サーバー
    participant D as データベース
    Note over U,S: 最初のメッセージより前のメモ
    U->>+S: 注文を確定して、確認のメールを送ってください
    Note right of S: 一つ目のメモ
    Note right of S: 二つ目のメモは<br>二行になる
    loop 在庫がなくなるまで
      alt 在庫あり
        S->>D: 引き当てる<br>（行をロック）
      else 在庫がひとつも残っていない
        S->>S: 入荷を待つ
        D--)S: 入荷
      end
    end
    S-->>-U: 完了
    Note left of U: 左のメモ`,
  class: `classDiagram
    class 注文 {
      <<集約>>
      +注文番号 : string
      -Map<K, V> 明細の一覧とその合計金額
      +確定する(日時) boolean
      +件数()$ int
    }
    class 箱~B~
    注文 "1" *-- "1..*" 明細 : 持つ
    注文 "0..*" --> "1" 顧客
    顧客 <|-- 法人顧客
    明細 -- 箱
    顧客 "1" ..> "*" 顧客 : 紹介`,
  er: `erDiagram
    顧客 ||--o{ 注文 : 行う
    注文 ||--|{ 明細 : 含む
    顧客 |o..o| 会員証 : "持っている"
    顧客 |o--o{ 顧客 : 紹介
    明細 {
      int 注文番号 PK, FK "どの注文か"
      varchar(255) 商品のとても長い名前
    }`,
};
