// The dialect of SQL: how a statement is written, and which tree it gives. VQLVocab.tokens numbers the tokens.
//
// Where alternatives begin alike, backtrack=true tries them in the order in which they stand. An alternative that
// has labels must then be a rule of its own, or the generated code does not compile. The rules that several trials
// begin with remember what came of it (memoize), or the time would double with each parenthesis.
grammar VQLSQL;

options {
  language = C;
  output = AST;
  ASTLabelType = pANTLR3_BASE_TREE;
  tokenVocab = VQLVocab;
}

// A text, a quoted name or a comment may hold any character. The lexer knows none beyond the basic plane, so it gets
// the character for unreadable ones in their place, with which no word or sign begins.
@lexer::members {
static ANTLR3_UCHAR LookAhead(pANTLR3_INT_STREAM stream, ANTLR3_INT32 count) {
  auto const* const input = static_cast<pANTLR3_INPUT_STREAM>(stream->super);
  auto const* at = static_cast<char16_t const*>(input->nextChar);
  auto const* const end = static_cast<char16_t const*>(input->data) + input->sizeBuf / sizeof(char16_t);
  for (; at < end; ++at) {
    bool const isPair = (*at & 0xFC00) == 0xD800 && at + 1 < end && (at[1] & 0xFC00) == 0xDC00;
    if (--count == 0) return isPair ? 0xFFFD : *at;
    if (isPair) ++at;
  }
  return ANTLR3_CHARSTREAM_EOF;
}
}
@lexer::apifuncs {
  if (instream->encoding == ANTLR3_ENC_UTF16) instream->istream->_LA = LookAhead;
}

@lexer::preincludes {
#include "vaultine/sqlgrammar/GrammarMemory.h"
}
@parser::preincludes {
#include "support/Thread.h"
#include "vaultine/sqlgrammar/GrammarMemory.h"
#include "vaultine/sqlgrammar/Trials.h"
}

// Each rule that may stand within itself begins with this. What is nested too deeply for the stack ends the parse:
// once that is found, all these rules fail at once, trials included.
@parser::postinclude {
#define LIMIT_NESTING()                                 \
  if (ctx->isTooDeep || Velmar::Thread::OutOfStack()) { \
    ctx->isTooDeep = ANTLR3_TRUE;                       \
    retval.start = retval.stop = nullptr;               \
    retval.tree = nullptr;                              \
    if (BACKTRACKING > 0) {                             \
      FAILEDFLAG = ANTLR3_TRUE;                         \
    } else {                                            \
      CONSTRUCTEX();                                    \
    }                                                   \
    return retval;                                      \
  }

static void VQLSQLParserFree(pVQLSQLParser ctx);
static void FreeWithTrials(pVQLSQLParser ctx) {
  ctx->trials.~Trials();
  VQLSQLParserFree(ctx);
}
}

@parser::context {
  ANTLR3_BOOLEAN isTooDeep;
  VQL::Trials trials;
}
@parser::apifuncs {
  new (&ctx->trials) VQL::Trials;
  ctx->free = FreeWithTrials;
}

// The runtime's own memory of trials forgets those that fail, and is slow in long texts.
@parser::members {
static bool WasTried(pVQLSQLParser ctx, unsigned rule) {
  std::int32_t const end = ctx->trials.Begin(rule, INDEX());
  if (end == VQL::Trials::kUntried) return false;
  if (end == VQL::Trials::kFailed) {
    FAILEDFLAG = ANTLR3_TRUE;
  } else {
    SEEK(end);
  }
  return true;
}

#undef HAVEPARSEDRULE
#undef MEMOIZE
#define HAVEPARSEDRULE(rule) WasTried(ctx, rule)
#define MEMOIZE(rule, start) \
  if (!HASFAILED()) ctx->trials.End(rule, start, INDEX())
}

sql_statement : schema_statement^ EOF! | data_statement^ EOF! ;

schema_statement
  : create_table_statement
  | drop_table_statement
  | create_index_statement
  | drop_index_statement
  | alter_table_statement
  ;

data_statement
  : query_statement
  | update_statement
  | delete_statement
  | insert_statement
  | declare_cursor_statement
  | deallocate_cursor_statement
  | fetch_cursor_statement
  | open_cursor_statement
  | close_cursor_statement
  | truncate_table_statement
  ;

create_table_statement
  : CREATE TABLE IDENTIFIER OPAREN table_element_list CPAREN
    -> ^(CREATE_TABLE IDENTIFIER table_element_list)
  ;

table_element_list : column_definition (COMMA column_definition)* -> column_definition+ ;

column_definition
  : IDENTIFIER data_type repetitions default_clause? column_constraint_definitions?
    -> ^(COLUMN_DEFINITION IDENTIFIER data_type repetitions default_clause? column_constraint_definitions?)
  ;

data_type
  : numeric_or_dec (OPAREN UNSIGNED_CONST (COMMA UNSIGNED_CONST)? CPAREN)?
    -> ^(DATA_TYPE NUMERIC["NUMERIC"] UNSIGNED_CONST*)
  | INT -> ^(DATA_TYPE NUMERIC["NUMERIC"])
  | DATE -> ^(DATA_TYPE DATE)
  | TIME (OPAREN UNSIGNED_CONST CPAREN)? -> ^(DATA_TYPE TIME UNSIGNED_CONST?)
  | TIMESTAMP (OPAREN UNSIGNED_CONST CPAREN)? -> ^(DATA_TYPE TIMESTAMP UNSIGNED_CONST?)
  | (t=VARCHAR | t=CHARACTER VARYING) (OPAREN UNSIGNED_CONST CPAREN)?
    -> ^(DATA_TYPE VARCHAR[$t,"VARCHAR"] UNSIGNED_CONST?)
  | (t=BLOB | t=VARBINARY | t=LONGVARBINARY | t=BINARY VARYING)
    (EXTERNAL relative_path=STRING_CONST (SECURE | OPEN calc_path=STRING_CONST))?
    -> ^(DATA_TYPE BLOB[$t,"BLOB"] $relative_path? $calc_path?)
  ;

numeric_or_dec : DECIMAL | NUMERIC ;

repetitions
  : OBRACKET UNSIGNED_CONST CBRACKET -> ^(REPETITIONS UNSIGNED_CONST)
  | -> ^(REPETITIONS UNSIGNED_CONST["1"])
  ;

default_clause : DEFAULT default_option -> ^(DEFAULT_VALUE default_option) ;

default_option
  : literal
  | (USER | USERNAME) -> CURRENT_USER["CURRENT_USER"]
  | CURRENT_USER
  | NULL_
  | CURRENT_DATE
  | CURDATE -> CURRENT_DATE["CURRENT_DATE"]
  | CURRENT_TIME
  | CURTIME -> CURRENT_TIME["CURRENT_TIME"]
  | CURRENT_TIMESTAMP
  | CURTIMESTAMP -> CURRENT_TIMESTAMP["CURRENT_TIMESTAMP"]
  ;

literal
  : MINUS FLOAT_CONST -> ^(NEGATE FLOAT_CONST)
  | PLUS FLOAT_CONST -> FLOAT_CONST
  | FLOAT_CONST -> FLOAT_CONST
  | MINUS UNSIGNED_CONST -> ^(NEGATE UNSIGNED_CONST)
  | PLUS? UNSIGNED_CONST -> UNSIGNED_CONST
  | STRING_CONST
  | BIT_CONST
  | HEX_CONST
  | (VQL_TRUE^ | VQL_FALSE^)
  | time_literal
  | date_literal
  | timestamp_literal
  ;

time_literal : t=TIME STRING_CONST -> ^(TIME_LITERAL[$t,"TIME_LITERAL"] STRING_CONST) ;

date_literal : t=DATE STRING_CONST -> ^(DATE_LITERAL[$t,"DATE_LITERAL"] STRING_CONST) ;

timestamp_literal : t=TIMESTAMP STRING_CONST -> ^(TIMESTAMP_LITERAL[$t,"TIMESTAMP_LITERAL"] STRING_CONST) ;

column_constraint_definitions
  : column_constraint_definition+ -> ^(COLUMN_CONSTRAINTS column_constraint_definition+)
  ;

column_constraint_definition
  : t=NOT NULL_ -> NOT_NULL[$t,"NOT_NULL"]
  | UNIQUE -> UNIQUE
  | t=PRIMARY KEY -> PRIMARY_KEY[$t,"PRIMARY"]
  | GLOBAL -> GLOBAL
  ;

drop_table_statement : DROP TABLE IDENTIFIER -> ^(DROP_TABLE IDENTIFIER) ;

truncate_table_statement : TRUNCATE TABLE IDENTIFIER -> ^(TRUNCATE_TABLE IDENTIFIER) ;

create_index_statement
  : CREATE INDEX_ ON? id1=IDENTIFIER PERIOD id2=IDENTIFIER -> ^(CREATE_INDEX $id1 $id2)
  | CREATE INDEX_ ON? id1=IDENTIFIER OPAREN id2=IDENTIFIER CPAREN -> ^(CREATE_INDEX $id1 $id2)
  ;

drop_index_statement
  : DROP INDEX_ ON? id1=IDENTIFIER PERIOD id2=IDENTIFIER -> ^(DROP_INDEX $id1 $id2)
  | DROP INDEX_ ON? id1=IDENTIFIER OPAREN id2=IDENTIFIER CPAREN -> ^(DROP_INDEX $id1 $id2)
  ;

alter_table_statement : ALTER TABLE id=IDENTIFIER action=alter_table_action -> ^(ALTER_TABLE $id $action) ;

alter_table_action
  : ADD COLUMN? column_definition -> ^(ADD_COLUMN column_definition)
  | ADD COLUMN? OPAREN column_definition CPAREN -> ^(ADD_COLUMN column_definition)
  | DROP COLUMN? id=IDENTIFIER -> ^(DROP_COLUMN $id)
  | ALTER COLUMN? id=IDENTIFIER SET default_clause -> ^(SET_DEFAULT $id default_clause)
  | ALTER COLUMN? id=IDENTIFIER DROP DEFAULT -> ^(DROP_DEFAULT $id)
  ;

query_statement
  : query_expression order_by_clause? result_offset_clause? fetch_first_clause? updatability_clause?
    -> ^(QUERY_STATEMENT query_expression order_by_clause? result_offset_clause? fetch_first_clause?
         updatability_clause?)
  ;

declare_cursor_statement
  : DECLARE id=IDENTIFIER CURSOR FOR query_statement -> ^(DECLARE_CURSOR $id query_statement)
  ;

open_cursor_statement : OPEN id=IDENTIFIER -> ^(OPEN_CURSOR $id) ;

close_cursor_statement : CLOSE id=IDENTIFIER -> ^(CLOSE_CURSOR $id) ;

fetch_cursor_statement : FETCH fetch_type FROM? id=IDENTIFIER -> ^(FETCH_CURSOR $id fetch_type) ;

deallocate_cursor_statement : DEALLOCATE id=IDENTIFIER -> ^(DEALLOCATE_CURSOR $id) ;

fetch_type
  @init { int back = 0; }
  : t=NEXT -> ^(RELATIVE_FORWARD[$t,"NEXT"] UNSIGNED_CONST[$t,"1"])
  | t=PRIOR -> ^(RELATIVE_BACK[$t,"PRIOR"] UNSIGNED_CONST[$t,"1"])
  | t=FIRST -> ^(ABSOLUTE_FRONT[$t,"FIRST"] UNSIGNED_CONST[$t,"1"])
  | t=LAST -> ^(ABSOLUTE_BACK[$t,"LAST"] UNSIGNED_CONST[$t,"1"])
  | t=ABSOLUTE_ (MINUS {back=1;})? UNSIGNED_CONST
    -> {back}? ^(ABSOLUTE_BACK[$t,"ABSOLUTE"] UNSIGNED_CONST)
    -> ^(ABSOLUTE_FRONT[$t,"ABSOLUTE"] UNSIGNED_CONST)
  | t=RELATIVE_ (MINUS {back=1;})? UNSIGNED_CONST
    -> {back}? ^(RELATIVE_BACK[$t,"RELATIVE"] UNSIGNED_CONST)
    -> ^(RELATIVE_FORWARD[$t,"RELATIVE"] UNSIGNED_CONST)
  | -> ^(RELATIVE_FORWARD UNSIGNED_CONST["1"])
  ;

update_statement
  : UPDATE id=IDENTIFIER SET set_clause_list
    ( wc=where_cursor -> ^(UPDATE_CURSOR $id $wc set_clause_list)
    | where_clause? -> ^(UPDATE $id set_clause_list where_clause?)
    )
  ;

set_clause_list : set_clause_element (COMMA set_clause_element)* -> ^(SET_LIST set_clause_element+) ;

set_clause_element
  options { backtrack=true; }
  : set_file
  | set_value
  | set_null
  | set_stream
  ;

set_file
  : id=IDENTIFIER (OBRACKET rep=value_expression CBRACKET)? EQUALS stream_argument AS sc=STRING_CONST
    -> ^(SET["SET"] $id ^(ASFILE stream_argument $sc) $rep?)
  ;

set_value
  : id=IDENTIFIER (OBRACKET rep=value_expression CBRACKET)? EQUALS expr=value_expression
    -> ^(SET["SET"] $id $expr $rep?)
  ;

set_null
  : id=IDENTIFIER (OBRACKET rep=value_expression CBRACKET)? EQUALS NULL_ -> ^(SET["SET"] $id NULL_ $rep?)
  ;

set_stream
  : id=IDENTIFIER (OBRACKET rep=value_expression CBRACKET)? EQUALS
    PUTAS OPAREN stream_argument COMMA sc=STRING_CONST CPAREN
    -> ^(SET["SET"] $id ^(PUTAS stream_argument $sc) $rep?)
  ;

stream_argument
  : HEX_CONST -> HEX_CONST
  | BIT_CONST -> BIT_CONST
  | ':' IDENTIFIER -> ^(NAMED_PARAM IDENTIFIER)
  | t='?' -> DYNAMIC_PARAM[$t,"DYNAMIC_PARAM"]
  ;

insert_statement
  : INSERT INTO id=IDENTIFIER (OPAREN col=insert_identifier_list_with_repetitions CPAREN)? insert_source
    -> ^(INSERT $id $col? insert_source)
  | INSERT INTO id=IDENTIFIER DEFAULT VALUES -> ^(INSERT $id DEFAULT)
  ;

insert_identifier_list_with_repetitions
  : IDENTIFIER repetitions (COMMA IDENTIFIER repetitions)* -> ^(IDENTIFIER_LIST (IDENTIFIER repetitions)+)
  ;

insert_source : VALUES! row_value_list | query_expression ;

row_value_list : row_value_constructor (COMMA row_value_constructor)* -> row_value_constructor+ ;

row_value_constructor
  : OPAREN row_value_element (COMMA row_value_element)* CPAREN -> ^(VALUES["VALUES"] row_value_element+)
  ;

row_value_element
  : NULL_
  | DEFAULT
  | PUTAS OPAREN stream_argument COMMA sc=STRING_CONST CPAREN -> ^(PUTAS stream_argument $sc)
  | stream_argument AS sc=STRING_CONST -> ^(ASFILE stream_argument $sc)
  | value_expression
  ;

delete_statement
  : DELETE_ FROM t=IDENTIFIER cur=where_cursor -> ^(DELETE_CURSOR $t $cur)
  | DELETE_ FROM t=IDENTIFIER pred=where_clause? -> ^(DELETE_ $t $pred?)
  ;

query_expression
  @init { LIMIT_NESTING() }
  : (query_expression_primary -> query_expression_primary)
    (union_op qep2=query_expression_primary -> ^(union_op $query_expression $qep2))*
  ;

union_op : UNION -> ^(UNION DISTINCT["DISTINCT"]) | UNION ALL -> ^(UNION ALL) ;

query_expression_primary
  : TABLE id=IDENTIFIER
    -> ^(SELECT["SELECT"] ALL["ALL"] ^(FROM["FROM"] ^(TABLE_NAME $id)) ^(SELECT_LIST ALL_COLUMNS))
  | query_specification
  | OPAREN! query_expression CPAREN!
  ;

query_specification
  options { memoize=true; }
  : SELECT set_quantifier select_list from_clause where_clause? group_by_clause? having_clause?
    -> ^(SELECT set_quantifier from_clause select_list where_clause? group_by_clause? having_clause?)
  ;

set_quantifier : ALL | DISTINCT | -> ALL["ALL"] ;

select_list
  : STAR -> ^(SELECT_LIST ALL_COLUMNS)
  | select_sublist (COMMA select_sublist)* -> ^(SELECT_LIST select_sublist+)
  ;

select_sublist
  : value_expression (AS? IDENTIFIER)? -> ^(DERIVED_COLUMN value_expression IDENTIFIER?)
  | GETAS OPAREN column_reference COMMA stream=STRING_CONST CPAREN (AS? IDENTIFIER)?
    -> ^(DERIVED_COLUMN GETAS column_reference $stream IDENTIFIER?)
  | GETAS OPAREN column_reference COMMA DEFAULT CPAREN (AS? IDENTIFIER)?
    -> ^(DERIVED_COLUMN GETAS DEFAULT column_reference IDENTIFIER?)
  | IDENTIFIER PERIOD STAR -> ^(ALL_COLUMNS IDENTIFIER)
  ;

// No rule calls it. With it an entry of the list may end the text, so that SELECT a is refused at its end, where FROM
// is missing, and not at the a.
select_sublist_alone : select_sublist ;

from_clause : FROM table_reference (COMMA table_reference)* -> ^(FROM table_reference+) ;

table_reference
  @init { LIMIT_NESTING() }
  : table_primary
    ( cross_join^ table_primary
    | (inner_join^ | left_outer_join^) table_primary join_specification
    )*
  ;

table_primary
  : (IDENTIFIER PERIOD)? tname=IDENTIFIER (AS? alias=IDENTIFIER)? -> ^(TABLE_NAME $tname $alias?)
  | OPAREN! table_reference CPAREN!
  ;

inner_join : INNER? JOIN -> INNER_JOIN ;

left_outer_join : LEFT OUTER? JOIN -> LEFT_OUTER ;

cross_join : CROSS JOIN -> CROSS_JOIN ;

join_specification : ON search_term -> ^(JOIN_SPEC search_term) ;

join_type
  : INNER -> INNER_JOIN
  | LEFT OUTER? -> LEFT_OUTER
  | RIGHT OUTER? -> RIGHT_OUTER
  | FULL OUTER? -> FULL_OUTER
  | CROSS -> CROSS_JOIN
  | -> INNER_JOIN
  ;

identifier_list : IDENTIFIER (COMMA IDENTIFIER)* -> ^(IDENTIFIER_LIST IDENTIFIER+) ;

where_clause : WHERE search_term -> ^(WHERE_PRED search_term) ;

where_cursor : WHERE CURRENT OF id=IDENTIFIER -> ^(WHERE_CURSOR $id) ;

group_by_clause : t=GROUP BY column_reference_list -> ^(GROUPING[$t,"GROUPING"] column_reference_list) ;

column_reference_list : column_reference (COMMA column_reference)* -> ^(COLUMNS column_reference+) ;

column_reference
  : name1=IDENTIFIER (PERIOD name2=IDENTIFIER (PERIOD name3=IDENTIFIER)?)?
    -> ^(COLUMN_REF[$name1,"COLUMN_REF"] $name3? $name2? $name1)
  | (name1=IDENTIFIER PERIOD)? r=ROWID -> ^(COLUMN_REF[$r,"COLUMN_REF"] ROWID $name1?)
  ;

having_clause : HAVING search_term -> ^(HAVING_PRED search_term) ;

order_by_clause : ORDER BY order_by_entry (COMMA order_by_entry)* -> ^(ORDERING order_by_entry+) ;

order_by_entry
  @init { int desc = 0; }
  : value_expression (ASC | DESC {desc=1;})?
    -> {desc}? ^(ORDER_SPEC[$value_expression.start,"ORDER_SPEC"] value_expression DESCENDING)
    -> ^(ORDER_SPEC[$value_expression.start,"ORDER_SPEC"] value_expression ASCENDING)
  ;

result_offset_clause
  : OFFSET v=UNSIGNED_CONST (ROW|ROWS) -> ^(RESULT_OFFSET ^(NUMERIC_CONST[$v,"NUMERIC_CONST"] $v))
  ;

fetch_first_clause
  : FETCH FIRST (v=UNSIGNED_CONST | (v=FLOAT_CONST|v=UNSIGNED_CONST) PERCENT)? (ROW|ROWS) (ONLY | WITH TIES)
    -> {$v != NULL}? ^(FETCH_COUNT ^(NUMERIC_CONST[$v,"NUMERIC_CONST"] $v) PERCENT? WITH? TIES?)
    -> ^(FETCH_COUNT WITH? TIES?)
  ;

updatability_clause : FOR READ ONLY -> | FOR UPDATE (OF column_reference_list)? -> FOR_UPDATE ;

search_term
  options { memoize=true; }
  @init { LIMIT_NESTING() }
  : boolean_term (OR^ boolean_term)*
  ;

boolean_term : boolean_factor (AND^ boolean_factor)* ;

boolean_factor
  @init { int neg = 0; }
  : (NOT {neg = !neg;})* boolean_test -> {neg}? ^(NOT boolean_test) -> boolean_test
  ;

boolean_test
  @init { int f = 0; }
  : boolean_primary (IS {f=1;} (NOT {f=2;})? truth_value)?
    -> {f==1}? ^(truth_value boolean_primary)
    -> {f==2}? ^(NOT ^(truth_value boolean_primary))
    -> boolean_primary
  ;

truth_value
  : t=VQL_TRUE -> IS_TRUE[$t,"TRUE"]
  | t=VQL_FALSE -> IS_FALSE[$t,"FALSE"]
  | t=UNKNOWN -> IS_UNKNOWN[$t,"UNKNOWN"]
  ;

all_or_some : ALL -> ALL | ANY -> ANY | t=SOME -> ANY[$t,"SOME"] ;

binary_comparison_operator : EQUALS | LESS | LEQ | GREATER | GEQ | NEQ ;

all_or_some_target
  : OPAREN value_expression_list CPAREN -> ^(VALUES["VALUES"] value_expression_list)
  | OPAREN query_specification CPAREN
    -> ^(SUBQUERY[$query_specification.start,"SUBQUERY"] query_specification)
  ;

value_expression_list : value_expression (COMMA value_expression)* -> value_expression+ ;

subquery : OPAREN! query_expression CPAREN! ;

boolean_primary
  options { backtrack=true; }
  @init { int ex = 0; }
  : value_expression EQUALS^ value_expression
  | value_expression LESS^ value_expression
  | value_expression GREATER^ value_expression
  | value_expression NEQ^ value_expression
  | value_expression LEQ^ value_expression
  | value_expression GEQ^ value_expression
  | value_expression LIKE^ value_expression
  | not_like_predicate
  | between_predicate
  | part_predicate
  | value_expression IS NULL_ -> ^(IS_NULL value_expression)
  | not_null_predicate
  | truth_predicate
  | not_truth_predicate
  | (EXISTS {ex=1;} | UNIQUE {ex=0;}) subquery -> {ex}? ^(EXISTS subquery) -> ^(UNIQUE subquery)
  | quantified_predicate
  | in_predicate
  | OPAREN search_term CPAREN -> search_term
  ;

not_like_predicate
  : a=value_expression NOT LIKE b=value_expression -> ^(NOT ^(LIKE $a $b))
  ;

between_predicate
  @init { int neg = 0; }
  : v=value_expression (NOT {neg=1;})? BETWEEN l=value_expression AND u=value_expression
    -> {neg}? ^(NOT ^(BETWEEN $v $l $u))
    -> ^(BETWEEN $v $l $u)
  ;

part_predicate
  @init { int neg = 0; }
  : a=value_expression (NOT {neg=1;})? p=PART OF b=value_expression
    -> {neg}? ^(NOT ^(PART $a $b))
    -> ^(FUNCTION[$p,"PART"] PART $a $b)
  ;

not_null_predicate
  : value_expression i=IS NOT NULL_ -> ^(NOT ^(IS_NULL[$i,"IS NULL"] value_expression))
  ;

truth_predicate
  : value_expression IS tv=truth_value -> ^($tv value_expression)
  ;

not_truth_predicate
  : value_expression IS NOT tv=truth_value -> ^(NOT ^($tv value_expression))
  ;

quantified_predicate
  @init { int neg = 0; }
  : value_expression (NOT {neg=1;})? op=binary_comparison_operator all_or_some all_or_some_target
    -> {neg}? ^(NOT ^(all_or_some $op value_expression all_or_some_target))
    -> ^(all_or_some $op value_expression all_or_some_target)
  ;

in_predicate
  @init { int neg = 0; }
  : value_expression (NOT {neg=1;})? i=IN_ all_or_some_target
    -> {neg}? ^(NOT ^(ANY["ANY"] EQUALS[$i,"EQUALS"] value_expression all_or_some_target))
    -> ^(ANY["ANY"] EQUALS[$i,"EQUALS"] value_expression all_or_some_target)
  ;

value_expression
  options { memoize=true; }
  @init { LIMIT_NESTING() }
  : value_term ((PLUS^ | MINUS^ | CONCAT^) value_term)*
  ;

value_term : value_pow ((STAR^ | DIV^) value_pow)* ;

value_pow
  @init { LIMIT_NESTING() }
  : value_factor (RAISE^ value_pow)?
  ;

value_factor
  @init { int neg = 0; }
  : PLUS+ value_primary -> ^(POSITIVE value_primary)
  | (MINUS {neg = !neg;})* value_primary -> {neg}? ^(NEGATE value_primary) -> value_primary
  ;

value_primary
  options { backtrack=true; }
  : column_reference^ (OBRACKET! value_expression CBRACKET!)?
  | numeric_literal
  | STRING_CONST
  | BIT_CONST
  | HEX_CONST
  | date_literal
  | time_literal
  | timestamp_literal
  | dynamic_parameter
  | ':' IDENTIFIER -> ^(NAMED_PARAM IDENTIFIER)
  | value_aggregate
  | condition_aggregate
  | least_of_two
  | greatest_of_two
  | COUNT OPAREN STAR CPAREN -> ^(AGGREGATION_FUNC COUNT_STAR)
  | count_aggregate
  | function_call
  | OPAREN query_specification CPAREN
    -> ^(SUBQUERY[$query_specification.start,"SUBQUERY"] query_specification)
  | OPAREN! value_expression CPAREN!
  | extract_function
  | trim_of_side
  | trim_of_character
  | plain_trim
  | nullif_function
  | COALESCE OPAREN value_expression_list CPAREN -> ^(COALESCE value_expression_list)
  | case_specification
  | cast_specification
  ;

numeric_literal : (n=FLOAT_CONST | n=UNSIGNED_CONST) -> ^(NUMERIC_CONST[$n,"NUMERIC_CONST"] $n) ;

dynamic_parameter : t='?' -> DYNAMIC_PARAM[$t,"DYNAMIC_PARAM"] ;

value_aggregate
  : (f=MIN_|f=MAX_|f=AVG|f=SUM) OPAREN set_quantifier value_expression CPAREN
    -> ^(AGGREGATION_FUNC $f set_quantifier value_expression)
  ;

condition_aggregate
  : (f=EVERY|f=SOME) OPAREN set_quantifier search_term CPAREN
    -> ^(AGGREGATION_FUNC $f set_quantifier search_term)
  ;

least_of_two
  : f=MIN_ OPAREN a=value_expression COMMA b=value_expression CPAREN -> ^(FUNCTION[$f,"FUNCTION"] $f $a $b)
  ;

greatest_of_two
  : f=MAX_ OPAREN a=value_expression COMMA b=value_expression CPAREN -> ^(FUNCTION[$f,"FUNCTION"] $f $a $b)
  ;

count_aggregate
  : f=COUNT OPAREN set_quantifier value_expression CPAREN
    -> ^(AGGREGATION_FUNC $f set_quantifier value_expression)
  ;

extract_function
  : t=EXTRACT OPAREN (x=YEAR|x=MONTH|x=DAY|x=HOUR|x=MINUTE|x=SECOND) FROM value_expression CPAREN
    -> ^(FUNCTION[$t,"EXTRACT"] $t $x value_expression)
  ;

trim_of_side
  : t=TRIM OPAREN explicit_trim_specification trim_char=value_expression? FROM trim_expr=value_expression CPAREN
    -> ^(FUNCTION[$t,"TRIM"] $t explicit_trim_specification $trim_expr $trim_char?)
  ;

trim_of_character
  : t=TRIM OPAREN trim_char=value_expression FROM trim_expr=value_expression CPAREN
    -> ^(FUNCTION[$t,"TRIM"] $t BOTH["BOTH"] $trim_expr $trim_char)
  ;

plain_trim
  : t=TRIM OPAREN trim_expr=value_expression CPAREN -> ^(FUNCTION[$t,"TRIM"] $t BOTH["BOTH"] $trim_expr)
  ;

nullif_function : NULLIF OPAREN a=value_expression COMMA b=value_expression CPAREN -> ^(NULLIF $a $b) ;

explicit_trim_specification : BOTH | LEADING | TRAILING ;

cast_specification : CAST OPAREN value_expression AS data_type CPAREN -> ^(CAST value_expression data_type) ;

function_call
  @init { pANTLR3_COMMON_TOKEN nm = NULL; }
  @after {
    if (nm != NULL && retval.tree != NULL) {
      pANTLR3_COMMON_TOKEN k = retval.tree->getToken(retval.tree);
      k->setText(k, nm->getText(nm));
    }
  }
  : n=function_name (OPAREN value_expression_list CPAREN)?
    -> ^(FUNCTION[$n.start,"FUNCTION"] function_name value_expression_list?)
  | id=IDENTIFIER OPAREN value_expression_list? CPAREN { nm = $id; }
    -> ^(FUNCTION[$id,"FUNCTION"] $id value_expression_list?)
  | (t=DATE|t=TIME|t=TIMESTAMP) OPAREN CPAREN -> ^(FUNCTION[$t,"FUNCTION"] $t)
  ;

function_name
  : CHR
  | t=CURDATE -> CURRENT_DATE[$t,"CURRENT_DATE"]
  | CURRENT_DATE
  | CURRENT_TIME
  | CURRENT_TIMESTAMP
  | CURRENT_USER
  | t=CURTIME -> CURRENT_TIME[$t,"CURRENT_TIME"]
  | t=CURTIMESTAMP -> CURRENT_TIMESTAMP[$t,"CURRENT_TIMESTAMP"]
  | DATEVAL
  | DAY
  | DAYNAME
  | DAYOFWEEK
  | HOUR
  | INT
  | LEFT
  | LENGTH
  | LOWER
  | LTRIM
  | MINUTE
  | MONTH
  | MONTHNAME
  | NUMVAL
  | RIGHT
  | ROUND
  | RTRIM
  | SECOND
  | SPACE
  | STRVAL
  | SUBSTRING
  | TIMESTAMPVAL
  | TIMEVAL
  | TODAY
  | UPPER
  | (t=USER|t=USERNAME) -> CURRENT_USER[$t,"CURRENT_USER"]
  | YEAR
  ;

case_specification
  : CASE value_expression case_simple_when_then+ case_else END
    -> ^(SIMPLE_CASE value_expression case_simple_when_then+ case_else)
  | CASE case_searched_when_then+ case_else END -> ^(SEARCHED_CASE case_searched_when_then+ case_else)
  ;

case_simple_when_then : WHEN value_expression THEN case_result -> ^(WHEN value_expression case_result) ;

case_searched_when_then : WHEN search_term THEN case_result -> ^(WHEN search_term case_result) ;

case_else : ELSE case_result -> ^(ELSE case_result) | -> ^(ELSE["ELSE"] NULL_["NULL_"]) ;

case_result : value_expression | NULL_ ;

OPAREN : '(' ;
CPAREN : ')' ;
OBRACE : '{' ;
CBRACE : '}' ;
OBRACKET : '[' ;
CBRACKET : ']' ;
PERIOD : '.' ;
PLUS : '+' ;
MINUS : '-' ;
DIV : '/' ;
STAR : '*' ;
COMMA : ',' ;
APOSTROPHE : '\'' ;
QUOTE : '"' ;
EQUALS : '=' ;
LESS : '<' ;
LEQ : '<=' ;
GREATER : '>' ;
GEQ : '>=' ;
CONCAT : '||' ;
T__378 : ':' ;
T__379 : '?' ;
ABSOLUTE_ : ('A'|'a') ('B'|'b') ('S'|'s') ('O'|'o') ('L'|'l') ('U'|'u') ('T'|'t') ('E'|'e') ;
ACTION : ('A'|'a') ('C'|'c') ('T'|'t') ('I'|'i') ('O'|'o') ('N'|'n') ;
ADD : ('A'|'a') ('D'|'d') ('D'|'d') ;
ALL : ('A'|'a') ('L'|'l') ('L'|'l') ;
ALLOCATE : ('A'|'a') ('L'|'l') ('L'|'l') ('O'|'o') ('C'|'c') ('A'|'a') ('T'|'t') ('E'|'e') ;
ALTER : ('A'|'a') ('L'|'l') ('T'|'t') ('E'|'e') ('R'|'r') ;
AND : ('A'|'a') ('N'|'n') ('D'|'d') ;
ANY : ('A'|'a') ('N'|'n') ('Y'|'y') ;
ARE : ('A'|'a') ('R'|'r') ('E'|'e') ;
AS : ('A'|'a') ('S'|'s') ;
ASC : ('A'|'a') ('S'|'s') ('C'|'c') ;
ASSERTION : ('A'|'a') ('S'|'s') ('S'|'s') ('E'|'e') ('R'|'r') ('T'|'t') ('I'|'i') ('O'|'o') ('N'|'n') ;
AT : ('A'|'a') ('T'|'t') ;
AUTHORIZATION : ('A'|'a') ('U'|'u') ('T'|'t') ('H'|'h') ('O'|'o') ('R'|'r') ('I'|'i') ('Z'|'z') ('A'|'a') ('T'|'t') ('I'|'i') ('O'|'o') ('N'|'n') ;
AVG : ('A'|'a') ('V'|'v') ('G'|'g') ;
BEGIN : ('B'|'b') ('E'|'e') ('G'|'g') ('I'|'i') ('N'|'n') ;
BETWEEN : ('B'|'b') ('E'|'e') ('T'|'t') ('W'|'w') ('E'|'e') ('E'|'e') ('N'|'n') ;
BINARY : ('B'|'b') ('I'|'i') ('N'|'n') ('A'|'a') ('R'|'r') ('Y'|'y') ;
BIT : ('B'|'b') ('I'|'i') ('T'|'t') ;
BIT_LENGTH : ('B'|'b') ('I'|'i') ('T'|'t') '_' ('L'|'l') ('E'|'e') ('N'|'n') ('G'|'g') ('T'|'t') ('H'|'h') ;
BLOB : ('B'|'b') ('L'|'l') ('O'|'o') ('B'|'b') ;
BOOLEAN : ('B'|'b') ('O'|'o') ('O'|'o') ('L'|'l') ('E'|'e') ('A'|'a') ('N'|'n') ;
BOTH : ('B'|'b') ('O'|'o') ('T'|'t') ('H'|'h') ;
BY : ('B'|'b') ('Y'|'y') ;
CASCADE : ('C'|'c') ('A'|'a') ('S'|'s') ('C'|'c') ('A'|'a') ('D'|'d') ('E'|'e') ;
CASCADED : ('C'|'c') ('A'|'a') ('S'|'s') ('C'|'c') ('A'|'a') ('D'|'d') ('E'|'e') ('D'|'d') ;
CASE : ('C'|'c') ('A'|'a') ('S'|'s') ('E'|'e') ;
CAST : ('C'|'c') ('A'|'a') ('S'|'s') ('T'|'t') ;
CATALOG : ('C'|'c') ('A'|'a') ('T'|'t') ('A'|'a') ('L'|'l') ('O'|'o') ('G'|'g') ;
CHAR : ('C'|'c') ('H'|'h') ('A'|'a') ('R'|'r') ;
CHARACTER : ('C'|'c') ('H'|'h') ('A'|'a') ('R'|'r') ('A'|'a') ('C'|'c') ('T'|'t') ('E'|'e') ('R'|'r') ;
CHAR_LENGTH : ('C'|'c') ('H'|'h') ('A'|'a') ('R'|'r') '_' ('L'|'l') ('E'|'e') ('N'|'n') ('G'|'g') ('T'|'t') ('H'|'h') ;
CHARACTER_LENGTH : ('C'|'c') ('H'|'h') ('A'|'a') ('R'|'r') ('A'|'a') ('C'|'c') ('T'|'t') ('E'|'e') ('R'|'r') '_' ('L'|'l') ('E'|'e') ('N'|'n') ('G'|'g') ('T'|'t') ('H'|'h') ;
CHR : ('C'|'c') ('H'|'h') ('R'|'r') ;
CHECK : ('C'|'c') ('H'|'h') ('E'|'e') ('C'|'c') ('K'|'k') ;
CLOSE : ('C'|'c') ('L'|'l') ('O'|'o') ('S'|'s') ('E'|'e') ;
COALESCE : ('C'|'c') ('O'|'o') ('A'|'a') ('L'|'l') ('E'|'e') ('S'|'s') ('C'|'c') ('E'|'e') ;
COLLATE : ('C'|'c') ('O'|'o') ('L'|'l') ('L'|'l') ('A'|'a') ('T'|'t') ('E'|'e') ;
COLLATION : ('C'|'c') ('O'|'o') ('L'|'l') ('L'|'l') ('A'|'a') ('T'|'t') ('I'|'i') ('O'|'o') ('N'|'n') ;
COLUMN : ('C'|'c') ('O'|'o') ('L'|'l') ('U'|'u') ('M'|'m') ('N'|'n') ;
COMMIT : ('C'|'c') ('O'|'o') ('M'|'m') ('M'|'m') ('I'|'i') ('T'|'t') ;
CONNECT : ('C'|'c') ('O'|'o') ('N'|'n') ('N'|'n') ('E'|'e') ('C'|'c') ('T'|'t') ;
CONNECTION : ('C'|'c') ('O'|'o') ('N'|'n') ('N'|'n') ('E'|'e') ('C'|'c') ('T'|'t') ('I'|'i') ('O'|'o') ('N'|'n') ;
CONSTRAINT : ('C'|'c') ('O'|'o') ('N'|'n') ('S'|'s') ('T'|'t') ('R'|'r') ('A'|'a') ('I'|'i') ('N'|'n') ('T'|'t') ;
CONSTRAINTS : ('C'|'c') ('O'|'o') ('N'|'n') ('S'|'s') ('T'|'t') ('R'|'r') ('A'|'a') ('I'|'i') ('N'|'n') ('T'|'t') ('S'|'s') ;
CONTINUE : ('C'|'c') ('O'|'o') ('N'|'n') ('T'|'t') ('I'|'i') ('N'|'n') ('U'|'u') ('E'|'e') ;
CONVERT : ('C'|'c') ('O'|'o') ('N'|'n') ('V'|'v') ('E'|'e') ('R'|'r') ('T'|'t') ;
CORRESPONDING : ('C'|'c') ('O'|'o') ('R'|'r') ('R'|'r') ('E'|'e') ('S'|'s') ('P'|'p') ('O'|'o') ('N'|'n') ('D'|'d') ('I'|'i') ('N'|'n') ('G'|'g') ;
COUNT : ('C'|'c') ('O'|'o') ('U'|'u') ('N'|'n') ('T'|'t') ;
CREATE : ('C'|'c') ('R'|'r') ('E'|'e') ('A'|'a') ('T'|'t') ('E'|'e') ;
CROSS : ('C'|'c') ('R'|'r') ('O'|'o') ('S'|'s') ('S'|'s') ;
CURDATE : ('C'|'c') ('U'|'u') ('R'|'r') ('D'|'d') ('A'|'a') ('T'|'t') ('E'|'e') ;
CURRENT : ('C'|'c') ('U'|'u') ('R'|'r') ('R'|'r') ('E'|'e') ('N'|'n') ('T'|'t') ;
CURRENT_DATE : ('C'|'c') ('U'|'u') ('R'|'r') ('R'|'r') ('E'|'e') ('N'|'n') ('T'|'t') '_' ('D'|'d') ('A'|'a') ('T'|'t') ('E'|'e') ;
CURRENT_TIME : ('C'|'c') ('U'|'u') ('R'|'r') ('R'|'r') ('E'|'e') ('N'|'n') ('T'|'t') '_' ('T'|'t') ('I'|'i') ('M'|'m') ('E'|'e') ;
CURRENT_TIMESTAMP : ('C'|'c') ('U'|'u') ('R'|'r') ('R'|'r') ('E'|'e') ('N'|'n') ('T'|'t') '_' ('T'|'t') ('I'|'i') ('M'|'m') ('E'|'e') ('S'|'s') ('T'|'t') ('A'|'a') ('M'|'m') ('P'|'p') ;
CURRENT_USER : ('C'|'c') ('U'|'u') ('R'|'r') ('R'|'r') ('E'|'e') ('N'|'n') ('T'|'t') '_' ('U'|'u') ('S'|'s') ('E'|'e') ('R'|'r') ;
CURSOR : ('C'|'c') ('U'|'u') ('R'|'r') ('S'|'s') ('O'|'o') ('R'|'r') ;
CURTIME : ('C'|'c') ('U'|'u') ('R'|'r') ('T'|'t') ('I'|'i') ('M'|'m') ('E'|'e') ;
CURTIMESTAMP : ('C'|'c') ('U'|'u') ('R'|'r') ('T'|'t') ('I'|'i') ('M'|'m') ('E'|'e') ('S'|'s') ('T'|'t') ('A'|'a') ('M'|'m') ('P'|'p') ;
DATE : ('D'|'d') ('A'|'a') ('T'|'t') ('E'|'e') ;
DATEVAL : ('D'|'d') ('A'|'a') ('T'|'t') ('E'|'e') ('V'|'v') ('A'|'a') ('L'|'l') ;
DAY : ('D'|'d') ('A'|'a') ('Y'|'y') ;
DAYNAME : ('D'|'d') ('A'|'a') ('Y'|'y') ('N'|'n') ('A'|'a') ('M'|'m') ('E'|'e') ;
DAYOFWEEK : ('D'|'d') ('A'|'a') ('Y'|'y') ('O'|'o') ('F'|'f') ('W'|'w') ('E'|'e') ('E'|'e') ('K'|'k') ;
DEALLOCATE : ('D'|'d') ('E'|'e') ('A'|'a') ('L'|'l') ('L'|'l') ('O'|'o') ('C'|'c') ('A'|'a') ('T'|'t') ('E'|'e') ;
DEC : ('D'|'d') ('E'|'e') ('C'|'c') ;
DECIMAL : ('D'|'d') ('E'|'e') ('C'|'c') ('I'|'i') ('M'|'m') ('A'|'a') ('L'|'l') ;
DECLARE : ('D'|'d') ('E'|'e') ('C'|'c') ('L'|'l') ('A'|'a') ('R'|'r') ('E'|'e') ;
DEFAULT : ('D'|'d') ('E'|'e') ('F'|'f') ('A'|'a') ('U'|'u') ('L'|'l') ('T'|'t') ;
DEFERRABLE : ('D'|'d') ('E'|'e') ('F'|'f') ('E'|'e') ('R'|'r') ('R'|'r') ('A'|'a') ('B'|'b') ('L'|'l') ('E'|'e') ;
DEFERRED : ('D'|'d') ('E'|'e') ('F'|'f') ('E'|'e') ('R'|'r') ('R'|'r') ('E'|'e') ('D'|'d') ;
DELETE_ : ('D'|'d') ('E'|'e') ('L'|'l') ('E'|'e') ('T'|'t') ('E'|'e') ;
DESC : ('D'|'d') ('E'|'e') ('S'|'s') ('C'|'c') ;
DESCRIBE : ('D'|'d') ('E'|'e') ('S'|'s') ('C'|'c') ('R'|'r') ('I'|'i') ('B'|'b') ('E'|'e') ;
DESCRIPTOR : ('D'|'d') ('E'|'e') ('S'|'s') ('C'|'c') ('R'|'r') ('I'|'i') ('P'|'p') ('T'|'t') ('O'|'o') ('R'|'r') ;
DIAGNOSTICS : ('D'|'d') ('I'|'i') ('A'|'a') ('G'|'g') ('N'|'n') ('O'|'o') ('S'|'s') ('T'|'t') ('I'|'i') ('C'|'c') ('S'|'s') ;
DISCONNECT : ('D'|'d') ('I'|'i') ('S'|'s') ('C'|'c') ('O'|'o') ('N'|'n') ('N'|'n') ('E'|'e') ('C'|'c') ('T'|'t') ;
DISTINCT : ('D'|'d') ('I'|'i') ('S'|'s') ('T'|'t') ('I'|'i') ('N'|'n') ('C'|'c') ('T'|'t') ;
DOMAIN_ : ('D'|'d') ('O'|'o') ('M'|'m') ('A'|'a') ('I'|'i') ('N'|'n') ;
DOUBLE : ('D'|'d') ('O'|'o') ('U'|'u') ('B'|'b') ('L'|'l') ('E'|'e') ;
DROP : ('D'|'d') ('R'|'r') ('O'|'o') ('P'|'p') ;
ELSE : ('E'|'e') ('L'|'l') ('S'|'s') ('E'|'e') ;
END : ('E'|'e') ('N'|'n') ('D'|'d') ;
END_EXEC : ('E'|'e') ('N'|'n') ('D'|'d') '-' ('E'|'e') ('X'|'x') ('E'|'e') ('C'|'c') ;
ESCAPE : ('E'|'e') ('S'|'s') ('C'|'c') ('A'|'a') ('P'|'p') ('E'|'e') ;
EVERY : ('E'|'e') ('V'|'v') ('E'|'e') ('R'|'r') ('Y'|'y') ;
EXCEPT : ('E'|'e') ('X'|'x') ('C'|'c') ('E'|'e') ('P'|'p') ('T'|'t') ;
EXCEPTION_ : ('E'|'e') ('X'|'x') ('C'|'c') ('E'|'e') ('P'|'p') ('T'|'t') ('I'|'i') ('O'|'o') ('N'|'n') ;
EXEC : ('E'|'e') ('X'|'x') ('E'|'e') ('C'|'c') ;
EXECUTE : ('E'|'e') ('X'|'x') ('E'|'e') ('C'|'c') ('U'|'u') ('T'|'t') ('E'|'e') ;
EXISTS : ('E'|'e') ('X'|'x') ('I'|'i') ('S'|'s') ('T'|'t') ('S'|'s') ;
EXTERNAL : ('E'|'e') ('X'|'x') ('T'|'t') ('E'|'e') ('R'|'r') ('N'|'n') ('A'|'a') ('L'|'l') ;
EXTRACT : ('E'|'e') ('X'|'x') ('T'|'t') ('R'|'r') ('A'|'a') ('C'|'c') ('T'|'t') ;
VQL_FALSE : ('F'|'f') ('A'|'a') ('L'|'l') ('S'|'s') ('E'|'e') ;
FETCH : ('F'|'f') ('E'|'e') ('T'|'t') ('C'|'c') ('H'|'h') ;
FIRST : ('F'|'f') ('I'|'i') ('R'|'r') ('S'|'s') ('T'|'t') ;
FLOAT : ('F'|'f') ('L'|'l') ('O'|'o') ('A'|'a') ('T'|'t') ;
FOR : ('F'|'f') ('O'|'o') ('R'|'r') ;
FOREIGN : ('F'|'f') ('O'|'o') ('R'|'r') ('E'|'e') ('I'|'i') ('G'|'g') ('N'|'n') ;
FOUND : ('F'|'f') ('O'|'o') ('U'|'u') ('N'|'n') ('D'|'d') ;
FROM : ('F'|'f') ('R'|'r') ('O'|'o') ('M'|'m') ;
FULL : ('F'|'f') ('U'|'u') ('L'|'l') ('L'|'l') ;
GET : ('G'|'g') ('E'|'e') ('T'|'t') ;
GETAS : ('G'|'g') ('E'|'e') ('T'|'t') ('A'|'a') ('S'|'s') ;
GLOBAL : ('G'|'g') ('L'|'l') ('O'|'o') ('B'|'b') ('A'|'a') ('L'|'l') ;
GO : ('G'|'g') ('O'|'o') ;
GOTO : ('G'|'g') ('O'|'o') ('T'|'t') ('O'|'o') ;
GRANT : ('G'|'g') ('R'|'r') ('A'|'a') ('N'|'n') ('T'|'t') ;
GROUP : ('G'|'g') ('R'|'r') ('O'|'o') ('U'|'u') ('P'|'p') ;
HAVING : ('H'|'h') ('A'|'a') ('V'|'v') ('I'|'i') ('N'|'n') ('G'|'g') ;
HOUR : ('H'|'h') ('O'|'o') ('U'|'u') ('R'|'r') ;
IDENTITY : ('I'|'i') ('D'|'d') ('E'|'e') ('N'|'n') ('T'|'t') ('I'|'i') ('T'|'t') ('Y'|'y') ;
IMMEDIATE : ('I'|'i') ('M'|'m') ('M'|'m') ('E'|'e') ('D'|'d') ('I'|'i') ('A'|'a') ('T'|'t') ('E'|'e') ;
IN_ : ('I'|'i') ('N'|'n') ;
INDEX_ : ('I'|'i') ('N'|'n') ('D'|'d') ('E'|'e') ('X'|'x') ;
INDICATOR : ('I'|'i') ('N'|'n') ('D'|'d') ('I'|'i') ('C'|'c') ('A'|'a') ('T'|'t') ('O'|'o') ('R'|'r') ;
INITIALLY : ('I'|'i') ('N'|'n') ('I'|'i') ('T'|'t') ('I'|'i') ('A'|'a') ('L'|'l') ('L'|'l') ('Y'|'y') ;
INNER : ('I'|'i') ('N'|'n') ('N'|'n') ('E'|'e') ('R'|'r') ;
INPUT_ : ('I'|'i') ('N'|'n') ('P'|'p') ('U'|'u') ('T'|'t') ;
INSENSITIVE : ('I'|'i') ('N'|'n') ('S'|'s') ('E'|'e') ('N'|'n') ('S'|'s') ('I'|'i') ('T'|'t') ('I'|'i') ('V'|'v') ('E'|'e') ;
INSERT : ('I'|'i') ('N'|'n') ('S'|'s') ('E'|'e') ('R'|'r') ('T'|'t') ;
INT : ('I'|'i') ('N'|'n') ('T'|'t') ;
INTEGER : ('I'|'i') ('N'|'n') ('T'|'t') ('E'|'e') ('G'|'g') ('E'|'e') ('R'|'r') ;
INTERSECT : ('I'|'i') ('N'|'n') ('T'|'t') ('E'|'e') ('R'|'r') ('S'|'s') ('E'|'e') ('C'|'c') ('T'|'t') ;
INTERVAL : ('I'|'i') ('N'|'n') ('T'|'t') ('E'|'e') ('R'|'r') ('V'|'v') ('A'|'a') ('L'|'l') ;
INTO : ('I'|'i') ('N'|'n') ('T'|'t') ('O'|'o') ;
IS : ('I'|'i') ('S'|'s') ;
ISOLATION : ('I'|'i') ('S'|'s') ('O'|'o') ('L'|'l') ('A'|'a') ('T'|'t') ('I'|'i') ('O'|'o') ('N'|'n') ;
JOIN : ('J'|'j') ('O'|'o') ('I'|'i') ('N'|'n') ;
KEY : ('K'|'k') ('E'|'e') ('Y'|'y') ;
LANGUAGE : ('L'|'l') ('A'|'a') ('N'|'n') ('G'|'g') ('U'|'u') ('A'|'a') ('G'|'g') ('E'|'e') ;
LAST : ('L'|'l') ('A'|'a') ('S'|'s') ('T'|'t') ;
LEADING : ('L'|'l') ('E'|'e') ('A'|'a') ('D'|'d') ('I'|'i') ('N'|'n') ('G'|'g') ;
LEFT : ('L'|'l') ('E'|'e') ('F'|'f') ('T'|'t') ;
LENGTH : ('L'|'l') ('E'|'e') ('N'|'n') ('G'|'g') ('T'|'t') ('H'|'h') ;
LEVEL : ('L'|'l') ('E'|'e') ('V'|'v') ('E'|'e') ('L'|'l') ;
LIKE : ('L'|'l') ('I'|'i') ('K'|'k') ('E'|'e') ;
LOCAL : ('L'|'l') ('O'|'o') ('C'|'c') ('A'|'a') ('L'|'l') ;
LONGVARBINARY : ('L'|'l') ('O'|'o') ('N'|'n') ('G'|'g') ('V'|'v') ('A'|'a') ('R'|'r') ('B'|'b') ('I'|'i') ('N'|'n') ('A'|'a') ('R'|'r') ('Y'|'y') ;
LOWER : ('L'|'l') ('O'|'o') ('W'|'w') ('E'|'e') ('R'|'r') ;
LTRIM : ('L'|'l') ('T'|'t') ('R'|'r') ('I'|'i') ('M'|'m') ;
MATCH : ('M'|'m') ('A'|'a') ('T'|'t') ('C'|'c') ('H'|'h') ;
MAX_ : ('M'|'m') ('A'|'a') ('X'|'x') ;
MIN_ : ('M'|'m') ('I'|'i') ('N'|'n') ;
MINUTE : ('M'|'m') ('I'|'i') ('N'|'n') ('U'|'u') ('T'|'t') ('E'|'e') ;
MODULE : ('M'|'m') ('O'|'o') ('D'|'d') ('U'|'u') ('L'|'l') ('E'|'e') ;
MONTH : ('M'|'m') ('O'|'o') ('N'|'n') ('T'|'t') ('H'|'h') ;
MONTHNAME : ('M'|'m') ('O'|'o') ('N'|'n') ('T'|'t') ('H'|'h') ('N'|'n') ('A'|'a') ('M'|'m') ('E'|'e') ;
NAMES : ('N'|'n') ('A'|'a') ('M'|'m') ('E'|'e') ('S'|'s') ;
NATIONAL : ('N'|'n') ('A'|'a') ('T'|'t') ('I'|'i') ('O'|'o') ('N'|'n') ('A'|'a') ('L'|'l') ;
NATURAL : ('N'|'n') ('A'|'a') ('T'|'t') ('U'|'u') ('R'|'r') ('A'|'a') ('L'|'l') ;
NCHAR : ('N'|'n') ('C'|'c') ('H'|'h') ('A'|'a') ('R'|'r') ;
NEXT : ('N'|'n') ('E'|'e') ('X'|'x') ('T'|'t') ;
NO : ('N'|'n') ('O'|'o') ;
NOT : ('N'|'n') ('O'|'o') ('T'|'t') ;
NULL_ : ('N'|'n') ('U'|'u') ('L'|'l') ('L'|'l') ;
NULLIF : ('N'|'n') ('U'|'u') ('L'|'l') ('L'|'l') ('I'|'i') ('F'|'f') ;
NUMERIC : ('N'|'n') ('U'|'u') ('M'|'m') ('E'|'e') ('R'|'r') ('I'|'i') ('C'|'c') ;
NUMVAL : ('N'|'n') ('U'|'u') ('M'|'m') ('V'|'v') ('A'|'a') ('L'|'l') ;
OCTET_LENGTH : ('O'|'o') ('C'|'c') ('T'|'t') ('E'|'e') ('T'|'t') '_' ('L'|'l') ('E'|'e') ('N'|'n') ('G'|'g') ('T'|'t') ('H'|'h') ;
OF : ('O'|'o') ('F'|'f') ;
OFFSET : ('O'|'o') ('F'|'f') ('F'|'f') ('S'|'s') ('E'|'e') ('T'|'t') ;
ON : ('O'|'o') ('N'|'n') ;
ONLY : ('O'|'o') ('N'|'n') ('L'|'l') ('Y'|'y') ;
OPEN : ('O'|'o') ('P'|'p') ('E'|'e') ('N'|'n') ;
OPTION : ('O'|'o') ('P'|'p') ('T'|'t') ('I'|'i') ('O'|'o') ('N'|'n') ;
OR : ('O'|'o') ('R'|'r') ;
ORDER : ('O'|'o') ('R'|'r') ('D'|'d') ('E'|'e') ('R'|'r') ;
OUTER : ('O'|'o') ('U'|'u') ('T'|'t') ('E'|'e') ('R'|'r') ;
OUTPUT : ('O'|'o') ('U'|'u') ('T'|'t') ('P'|'p') ('U'|'u') ('T'|'t') ;
OVERLAPS : ('O'|'o') ('V'|'v') ('E'|'e') ('R'|'r') ('L'|'l') ('A'|'a') ('P'|'p') ('S'|'s') ;
PAD : ('P'|'p') ('A'|'a') ('D'|'d') ;
PART : ('P'|'p') ('A'|'a') ('R'|'r') ('T'|'t') ;
PARTIAL : ('P'|'p') ('A'|'a') ('R'|'r') ('T'|'t') ('I'|'i') ('A'|'a') ('L'|'l') ;
PERCENT : ('P'|'p') ('E'|'e') ('R'|'r') ('C'|'c') ('E'|'e') ('N'|'n') ('T'|'t') ;
POSITION : ('P'|'p') ('O'|'o') ('S'|'s') ('I'|'i') ('T'|'t') ('I'|'i') ('O'|'o') ('N'|'n') ;
PRECISION : ('P'|'p') ('R'|'r') ('E'|'e') ('C'|'c') ('I'|'i') ('S'|'s') ('I'|'i') ('O'|'o') ('N'|'n') ;
PREPARE : ('P'|'p') ('R'|'r') ('E'|'e') ('P'|'p') ('A'|'a') ('R'|'r') ('E'|'e') ;
PRESERVE : ('P'|'p') ('R'|'r') ('E'|'e') ('S'|'s') ('E'|'e') ('R'|'r') ('V'|'v') ('E'|'e') ;
PRIMARY : ('P'|'p') ('R'|'r') ('I'|'i') ('M'|'m') ('A'|'a') ('R'|'r') ('Y'|'y') ;
PRIOR : ('P'|'p') ('R'|'r') ('I'|'i') ('O'|'o') ('R'|'r') ;
PRIVILEGES : ('P'|'p') ('R'|'r') ('I'|'i') ('V'|'v') ('I'|'i') ('L'|'l') ('E'|'e') ('G'|'g') ('E'|'e') ('S'|'s') ;
PROCEDURE : ('P'|'p') ('R'|'r') ('O'|'o') ('C'|'c') ('E'|'e') ('D'|'d') ('U'|'u') ('R'|'r') ('E'|'e') ;
PUBLIC : ('P'|'p') ('U'|'u') ('B'|'b') ('L'|'l') ('I'|'i') ('C'|'c') ;
PUTAS : ('P'|'p') ('U'|'u') ('T'|'t') ('A'|'a') ('S'|'s') ;
READ : ('R'|'r') ('E'|'e') ('A'|'a') ('D'|'d') ;
REAL : ('R'|'r') ('E'|'e') ('A'|'a') ('L'|'l') ;
REFERENCES : ('R'|'r') ('E'|'e') ('F'|'f') ('E'|'e') ('R'|'r') ('E'|'e') ('N'|'n') ('C'|'c') ('E'|'e') ('S'|'s') ;
RELATIVE_ : ('R'|'r') ('E'|'e') ('L'|'l') ('A'|'a') ('T'|'t') ('I'|'i') ('V'|'v') ('E'|'e') ;
RESTRICT : ('R'|'r') ('E'|'e') ('S'|'s') ('T'|'t') ('R'|'r') ('I'|'i') ('C'|'c') ('T'|'t') ;
REVOKE : ('R'|'r') ('E'|'e') ('V'|'v') ('O'|'o') ('K'|'k') ('E'|'e') ;
RIGHT : ('R'|'r') ('I'|'i') ('G'|'g') ('H'|'h') ('T'|'t') ;
ROLLBACK : ('R'|'r') ('O'|'o') ('L'|'l') ('L'|'l') ('B'|'b') ('A'|'a') ('C'|'c') ('K'|'k') ;
ROUND : ('R'|'r') ('O'|'o') ('U'|'u') ('N'|'n') ('D'|'d') ;
ROW : ('R'|'r') ('O'|'o') ('W'|'w') ;
ROWS : ('R'|'r') ('O'|'o') ('W'|'w') ('S'|'s') ;
ROWID : ('R'|'r') ('O'|'o') ('W'|'w') ('I'|'i') ('D'|'d') ;
RTRIM : ('R'|'r') ('T'|'t') ('R'|'r') ('I'|'i') ('M'|'m') ;
SCHEMA : ('S'|'s') ('C'|'c') ('H'|'h') ('E'|'e') ('M'|'m') ('A'|'a') ;
SCROLL : ('S'|'s') ('C'|'c') ('R'|'r') ('O'|'o') ('L'|'l') ('L'|'l') ;
SECOND : ('S'|'s') ('E'|'e') ('C'|'c') ('O'|'o') ('N'|'n') ('D'|'d') ;
SECTION : ('S'|'s') ('E'|'e') ('C'|'c') ('T'|'t') ('I'|'i') ('O'|'o') ('N'|'n') ;
SECURE : ('S'|'s') ('E'|'e') ('C'|'c') ('U'|'u') ('R'|'r') ('E'|'e') ;
SELECT : ('S'|'s') ('E'|'e') ('L'|'l') ('E'|'e') ('C'|'c') ('T'|'t') ;
SESSION : ('S'|'s') ('E'|'e') ('S'|'s') ('S'|'s') ('I'|'i') ('O'|'o') ('N'|'n') ;
SESSION_USER : ('S'|'s') ('E'|'e') ('S'|'s') ('S'|'s') ('I'|'i') ('O'|'o') ('N'|'n') '_' ('U'|'u') ('S'|'s') ('E'|'e') ('R'|'r') ;
SET : ('S'|'s') ('E'|'e') ('T'|'t') ;
SIZE : ('S'|'s') ('I'|'i') ('Z'|'z') ('E'|'e') ;
SMALLINT : ('S'|'s') ('M'|'m') ('A'|'a') ('L'|'l') ('L'|'l') ('I'|'i') ('N'|'n') ('T'|'t') ;
SOME : ('S'|'s') ('O'|'o') ('M'|'m') ('E'|'e') ;
SPACE : ('S'|'s') ('P'|'p') ('A'|'a') ('C'|'c') ('E'|'e') ;
SQL : ('S'|'s') ('Q'|'q') ('L'|'l') ;
SQLCODE : ('S'|'s') ('Q'|'q') ('L'|'l') ('C'|'c') ('O'|'o') ('D'|'d') ('E'|'e') ;
SQLERROR : ('S'|'s') ('Q'|'q') ('L'|'l') ('E'|'e') ('R'|'r') ('R'|'r') ('O'|'o') ('R'|'r') ;
SQLSTATE : ('S'|'s') ('Q'|'q') ('L'|'l') ('S'|'s') ('T'|'t') ('A'|'a') ('T'|'t') ('E'|'e') ;
STRVAL : ('S'|'s') ('T'|'t') ('R'|'r') ('V'|'v') ('A'|'a') ('L'|'l') ;
SUBSTRING : ('S'|'s') ('U'|'u') ('B'|'b') ('S'|'s') ('T'|'t') ('R'|'r') (('I'|'i') ('N'|'n') ('G'|'g'))? ;
SUM : ('S'|'s') ('U'|'u') ('M'|'m') ;
SYSTEM_USER : ('S'|'s') ('Y'|'y') ('S'|'s') ('T'|'t') ('E'|'e') ('M'|'m') '_' ('U'|'u') ('S'|'s') ('E'|'e') ('R'|'r') ;
TABLE : ('T'|'t') ('A'|'a') ('B'|'b') ('L'|'l') ('E'|'e') ;
TEMPORARY : ('T'|'t') ('E'|'e') ('M'|'m') ('P'|'p') ('O'|'o') ('R'|'r') ('A'|'a') ('R'|'r') ('Y'|'y') ;
THEN : ('T'|'t') ('H'|'h') ('E'|'e') ('N'|'n') ;
TIES : ('T'|'t') ('I'|'i') ('E'|'e') ('S'|'s') ;
TIME : ('T'|'t') ('I'|'i') ('M'|'m') ('E'|'e') ;
TIMESTAMP : ('T'|'t') ('I'|'i') ('M'|'m') ('E'|'e') ('S'|'s') ('T'|'t') ('A'|'a') ('M'|'m') ('P'|'p') ;
TIMESTAMPVAL : ('T'|'t') ('I'|'i') ('M'|'m') ('E'|'e') ('S'|'s') ('T'|'t') ('A'|'a') ('M'|'m') ('P'|'p') ('V'|'v') ('A'|'a') ('L'|'l') ;
TIMEVAL : ('T'|'t') ('I'|'i') ('M'|'m') ('E'|'e') ('V'|'v') ('A'|'a') ('L'|'l') ;
TIMEZONE_HOUR : ('T'|'t') ('I'|'i') ('M'|'m') ('E'|'e') ('Z'|'z') ('O'|'o') ('N'|'n') ('E'|'e') '_' ('H'|'h') ('O'|'o') ('U'|'u') ('R'|'r') ;
TIMEZONE_MINUTE : ('T'|'t') ('I'|'i') ('M'|'m') ('E'|'e') ('Z'|'z') ('O'|'o') ('N'|'n') ('E'|'e') '_' ('M'|'m') ('I'|'i') ('N'|'n') ('U'|'u') ('T'|'t') ('E'|'e') ;
TO : ('T'|'t') ('O'|'o') ;
TODAY : ('T'|'t') ('O'|'o') ('D'|'d') ('A'|'a') ('Y'|'y') ;
TRAILING : ('T'|'t') ('R'|'r') ('A'|'a') ('I'|'i') ('L'|'l') ('I'|'i') ('N'|'n') ('G'|'g') ;
TRANSACTION : ('T'|'t') ('R'|'r') ('A'|'a') ('N'|'n') ('S'|'s') ('A'|'a') ('C'|'c') ('T'|'t') ('I'|'i') ('O'|'o') ('N'|'n') ;
TRANSLATE : ('T'|'t') ('R'|'r') ('A'|'a') ('N'|'n') ('S'|'s') ('L'|'l') ('A'|'a') ('T'|'t') ('E'|'e') ;
TRANSLATION : ('T'|'t') ('R'|'r') ('A'|'a') ('N'|'n') ('S'|'s') ('L'|'l') ('A'|'a') ('T'|'t') ('I'|'i') ('O'|'o') ('N'|'n') ;
TRIM : ('T'|'t') ('R'|'r') ('I'|'i') ('M'|'m') ;
TRUNCATE : ('T'|'t') ('R'|'r') ('U'|'u') ('N'|'n') ('C'|'c') ('A'|'a') ('T'|'t') ('E'|'e') ;
VQL_TRUE : ('T'|'t') ('R'|'r') ('U'|'u') ('E'|'e') ;
UNION : ('U'|'u') ('N'|'n') ('I'|'i') ('O'|'o') ('N'|'n') ;
UNIQUE : ('U'|'u') ('N'|'n') ('I'|'i') ('Q'|'q') ('U'|'u') ('E'|'e') ;
UNKNOWN : ('U'|'u') ('N'|'n') ('K'|'k') ('N'|'n') ('O'|'o') ('W'|'w') ('N'|'n') ;
UPDATE : ('U'|'u') ('P'|'p') ('D'|'d') ('A'|'a') ('T'|'t') ('E'|'e') ;
UPPER : ('U'|'u') ('P'|'p') ('P'|'p') ('E'|'e') ('R'|'r') ;
USAGE : ('U'|'u') ('S'|'s') ('A'|'a') ('G'|'g') ('E'|'e') ;
USER : ('U'|'u') ('S'|'s') ('E'|'e') ('R'|'r') ;
USERNAME : ('U'|'u') ('S'|'s') ('E'|'e') ('R'|'r') ('N'|'n') ('A'|'a') ('M'|'m') ('E'|'e') ;
USING : ('U'|'u') ('S'|'s') ('I'|'i') ('N'|'n') ('G'|'g') ;
VALUE : ('V'|'v') ('A'|'a') ('L'|'l') ('U'|'u') ('E'|'e') ;
VALUES : ('V'|'v') ('A'|'a') ('L'|'l') ('U'|'u') ('E'|'e') ('S'|'s') ;
VARBINARY : ('V'|'v') ('A'|'a') ('R'|'r') ('B'|'b') ('I'|'i') ('N'|'n') ('A'|'a') ('R'|'r') ('Y'|'y') ;
VARCHAR : ('V'|'v') ('A'|'a') ('R'|'r') ('C'|'c') ('H'|'h') ('A'|'a') ('R'|'r') ;
VARYING : ('V'|'v') ('A'|'a') ('R'|'r') ('Y'|'y') ('I'|'i') ('N'|'n') ('G'|'g') ;
VIEW : ('V'|'v') ('I'|'i') ('E'|'e') ('W'|'w') ;
WHEN : ('W'|'w') ('H'|'h') ('E'|'e') ('N'|'n') ;
WHENEVER : ('W'|'w') ('H'|'h') ('E'|'e') ('N'|'n') ('E'|'e') ('V'|'v') ('E'|'e') ('R'|'r') ;
WHERE : ('W'|'w') ('H'|'h') ('E'|'e') ('R'|'r') ('E'|'e') ;
WITH : ('W'|'w') ('I'|'i') ('T'|'t') ('H'|'h') ;
WORK : ('W'|'w') ('O'|'o') ('R'|'r') ('K'|'k') ;
WRITE : ('W'|'w') ('R'|'r') ('I'|'i') ('T'|'t') ('E'|'e') ;
YEAR : ('Y'|'y') ('E'|'e') ('A'|'a') ('R'|'r') ;
ZONE : ('Z'|'z') ('O'|'o') ('N'|'n') ('E'|'e') ;
NEQ : '!=' | '<>' ;
fragment DecimalDigit : '0'..'9' ;
fragment ExactNumericLiteral : DecimalDigit* '.' DecimalDigit+ ;
fragment AsciiLetters : 'A'..'Z' | 'a'..'z' ;
WS : (' '|'\t'|'\r'|'\n')+ { $channel=HIDDEN; } ;
COMMENT
  : ( '/*' (options { greedy=false; } : '\u0000'..'\uFFFF')* '*/'
    | ('--' | '//') ~('\n' | '\r')* ('\n' | '\r')?
    ) { $channel=HIDDEN; }
  ;
fragment HexDigit : '0'..'9' | 'A'..'F' | 'a'..'f' ;
FLOAT_CONST : ExactNumericLiteral (('E'|'e') ('+'|'-')? DecimalDigit+)? | DecimalDigit+ ('E'|'e') ('+'|'-')? DecimalDigit+ ;
UNSIGNED_CONST : DecimalDigit+ ;
STRING_CONST : '\'' ( ~('\'') | '\'\'' )* '\'' ;
BIT_CONST : ('B'|'b') '\'' ('0'|'1')+ '\'' ;
HEX_CONST : ('X'|'x') '\'' HexDigit+ '\'' ;
fragment QuotedString : '"' ( ~('"') | '""' )* '"' ;
IDENTIFIER : AsciiLetters (DecimalDigit | 'A'..'Z' | '_' | 'a'..'z')* | QuotedString ;
RAISE : '**' | '^' ;
